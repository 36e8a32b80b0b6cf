import type { ShellImage, TrayIcon } from '#platform';
import { Emitter } from '../../../support/emitter.ts';
import { decoded } from '../images.ts';
import type { MenuNode } from '../menu-node.ts';
import { createMenuChoice, menuTree } from '../menu-tree.ts';
import type { ResidentScript } from '../resident-script.ts';

/** The label as Windows takes it: a mark before the key, and real ampersands doubled. */
function marked({ label, mnemonic }: MenuNode): string {
  const double = (text: string) => text.replaceAll('&', '&&');
  return mnemonic < 0
    ? double(label)
    : `${double(label.slice(0, mnemonic))}&${double(label.slice(mnemonic))}`;
}

type Shown = Omit<MenuNode, 'mnemonic' | 'children'> & { text: string; children: Shown[] };

const shown = ({ mnemonic, children, ...node }: MenuNode): Shown => ({
  ...node,
  text: marked({ mnemonic, children, ...node }),
  children: children.map(shown),
});

/** A tray icon that a script of the system shows for us. */
export function residentTray(
  resident: ResidentScript,
  image: ShellImage,
  toolTipLimit = Number.POSITIVE_INFINITY,
): TrayIcon {
  const events = {
    click: new Emitter(),
    doubleClick: new Emitter(),
    rightClick: new Emitter(),
    enter: new Emitter(),
  };
  const choice = createMenuChoice();
  resident.onMessage(({ chosen, event }) => {
    if (typeof chosen === 'number') choice.choose(chosen);
    else if (typeof event === 'string' && event in events) {
      events[event as keyof typeof events].emit();
    }
  });
  resident.send({
    icon: image.toPng().toString('base64'),
    ...image.size,
    isTemplate: decoded(image).isTemplate,
  });
  return {
    setToolTip: (text) => resident.send({ toolTip: text.slice(0, toolTipLimit) }),
    setMenu(items) {
      const tree = menuTree(items);
      choice.replace(tree);
      resident.send({ menu: tree.nodes.map(shown) });
    },
    popUpMenu: () => resident.send({ popUp: true }),
    destroy: () => resident.end(),
    onClick: events.click.event,
    onDoubleClick: events.doubleClick.event,
    onRightClick: events.rightClick.event,
    onPointerEnter: events.enter.event,
  };
}
