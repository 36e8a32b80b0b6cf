import { Variant } from '@jellybrick/dbus-next';
import type { DesktopBus, ServedInterface } from '../bus.ts';
import type { MenuNode } from '../menu-node.ts';
import { createMenuChoice, type MenuTree } from '../menu-tree.ts';

const NAME = 'com.canonical.dbusmenu';

/** An item in the form of the protocol: number, properties, children. */
type Layout = [number, Record<string, Variant>, Variant[]];

function labelOf({ label, mnemonic }: MenuNode): string {
  const before = mnemonic < 0 ? label : label.slice(0, mnemonic);
  const after = mnemonic < 0 ? '' : `_${label.slice(mnemonic).replaceAll('_', '__')}`;
  return before.replaceAll('_', '__') + after;
}

function propertiesOf(node: MenuNode): Record<string, Variant> {
  if (node.kind === 'separator') return { type: new Variant('s', 'separator') };
  const properties: Record<string, Variant> = {
    label: new Variant('s', labelOf(node)),
    enabled: new Variant('b', node.isEnabled),
  };
  if (node.kind === 'checkbox') {
    properties['toggle-type'] = new Variant('s', 'checkmark');
    properties['toggle-state'] = new Variant('i', node.isChecked ? 1 : 0);
  }
  if (node.children.length > 0) properties['children-display'] = new Variant('s', 'submenu');
  return properties;
}

/** A menu that the desktop draws. */
export interface BusMenu {
  readonly served: ServedInterface;
  replace(tree: MenuTree): void;
}

/**
 * `opened` is told each time the user opens the menu; `emit` sends a signal from its object.
 * The menu itself has the number 0.
 */
export function createBusMenu(path: string, opened: () => void, emit: DesktopBus['emit']): BusMenu {
  const nodes = new Map<number, MenuNode>();
  let shown: MenuNode[] = [];
  const choice = createMenuChoice();
  let revision = 0;

  const note = (list: MenuNode[]) => {
    for (const node of list) {
      nodes.set(node.id, node);
      note(node.children);
    }
  };
  const childrenOf = (children: MenuNode[], depth: number): Variant[] =>
    depth === 0
      ? []
      : children.map((child) => new Variant('(ia{sv}av)', layoutOf(child, depth - 1)));
  const layoutOf = (node: MenuNode, depth: number): Layout => [
    node.id,
    propertiesOf(node),
    childrenOf(node.children, depth),
  ];
  const happened = (id: unknown, event: unknown) => {
    if (event === 'clicked') choice.choose(Number(id));
    else if (event === 'opened' && id === 0) opened();
  };

  return {
    served: {
      name: NAME,
      properties: {
        Version: () => new Variant('u', 3),
        Status: () => new Variant('s', 'normal'),
        TextDirection: () => new Variant('s', 'ltr'),
        IconThemePath: () => new Variant('as', []),
      },
      methods: {
        GetLayout: {
          signature: 'u(ia{sv}av)',
          answer(parent, depth) {
            const node = nodes.get(Number(parent));
            const root = { 'children-display': new Variant('s', 'submenu') };
            return [
              revision,
              node ? layoutOf(node, Number(depth)) : [0, root, childrenOf(shown, Number(depth))],
            ];
          },
        },
        GetGroupProperties: {
          signature: 'a(ia{sv})',
          answer(ids) {
            const asked = (ids as number[]).length > 0 ? (ids as number[]) : [...nodes.keys()];
            const known = asked.flatMap((id) => nodes.get(id) ?? []);
            return [known.map((node) => [node.id, propertiesOf(node)])];
          },
        },
        GetProperty: {
          signature: 'v',
          answer(id, name) {
            const node = nodes.get(Number(id));
            return [(node && propertiesOf(node)[String(name)]) ?? new Variant('s', '')];
          },
        },
        Event: {
          answer(id, event) {
            happened(id, event);
            return [];
          },
        },
        EventGroup: {
          signature: 'ai',
          answer(events) {
            for (const [id, event] of events as unknown[][]) happened(id, event);
            return [[]];
          },
        },
        // Answers whether the menu has changed unannounced: it never has.
        AboutToShow: {
          signature: 'b',
          answer(id) {
            if (id === 0) opened();
            return [false];
          },
        },
        AboutToShowGroup: {
          signature: 'aiai',
          answer(ids) {
            if ((ids as number[]).includes(0)) opened();
            return [[], []];
          },
        },
      },
    },
    replace(next) {
      shown = next.nodes;
      choice.replace(next);
      nodes.clear();
      note(next.nodes);
      revision++;
      emit({ path, interface: NAME }, 'LayoutUpdated', 'ui', [revision, 0]);
    },
  };
}
