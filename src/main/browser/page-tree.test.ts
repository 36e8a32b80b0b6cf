/*
 * Feeds hand-made accessibility nodes to `flattenAxTree` and compares the text that comes out, for
 * a small page with a frame in it and for extremely deep nesting.
 */
import { expect, it } from 'vitest';
import { flattenAxTree } from './page-tree.ts';

const node = (nodeId: string, role: string, name = '', childIds: string[] = [], more = {}) => ({
  nodeId,
  role: { value: role },
  name: { value: name },
  childIds,
  ...more,
});

it('writes a line for each element that means something, and knows what stands behind it', () => {
  // Node 4 repeats the name of the heading above it and gets no line; node 8 has an empty role, so
  // it is written as "Generic", without a mark as it has no element number.
  const page = [
    node('1', 'RootWebArea', 'Tides', ['2', '7', 'missing', '9']),
    node('2', 'generic', '', ['3', '5']),
    node('3', 'heading', 'High\n"water"', ['4'], { backendDOMNodeId: 30 }),
    node('4', 'StaticText', 'High\n"water"', ['6']),
    node('5', 'textbox', 'Pier', [], { value: { value: 7 }, backendDOMNodeId: 50 }),
    node('6', 'InlineTextBox', 'High'),
    node('7', 'none', '', ['8'], { ignored: true }),
    // Nothing stops a page from telling of a circle.
    node('8', '', '', ['7']),
    node('9', 'Iframe', '', [], { backendDOMNodeId: 90 }),
  ];
  const checked = [{ name: 'checked', value: { value: 'true' } }];
  // Its id "1" is also the page's: the frame's index keeps them apart as "0/1" and "1/1", and
  // owner 90 puts it below the Iframe.
  const frame = [node('1', 'checkbox', 'Tips', [], { properties: checked, backendDOMNodeId: 91 })];
  expect(flattenAxTree([{ nodes: page }, { nodes: frame, owner: 90 }], (id) => `e${id}`)).toBe(
    [
      '- RootWebArea "Tides"',
      '  - e30 heading "High\\n\\"water\\""',
      '  - e50 textbox "Pier" = "7"',
      '  - Generic',
      '  - e90 Iframe',
      '    - e91 checkbox "Tips" (checked)',
    ].join('\n'),
  );
  expect(flattenAxTree([], String)).toBe('(empty)');
});

it('writes a page with any number of boxes in one another', () => {
  const nodes = Array.from({ length: 200_000 }, (_, index) =>
    node(`${index}`, 'group', '', [`${index + 1}`]),
  );
  // The last group lies at depth 199,999, yet its indent stops at 100 steps.
  expect(flattenAxTree([{ nodes }], String)).toMatch(/( {2}){100}- group$/);
});
