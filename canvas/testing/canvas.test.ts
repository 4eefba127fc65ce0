/*
 * Plays a user and a host against a whole canvas and compares the records that come out. Every
 * test gets a fresh driver, which presses, moves and releases a simulated pointer, while calls a
 * host would make go straight to its canvas. The usual course is to load squares, keep their
 * records, act, and then compare with what was kept, often after undo. The calls of the driver
 * chain, and what is set with with() holds for the calls after it until it is set again.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { EventEmitter } from '@/common/events';
import type { ChannelMessage } from '../core/channels';
import { PluginMessenger } from '../plugins/plugin-messenger';
import { CanvasDriver } from './driver';

let driver: CanvasDriver;
beforeEach(() => {
  driver = new CanvasDriver();
});
afterEach(() => driver.destroy());

/** Filled squares of 10 mm in a row, 20 mm apart. */
const squares = (...ids: string[]) =>
  ids.map((id, index) => ({
    id,
    type: 'RECT',
    x: 20 * index,
    y: 0,
    width: 10,
    height: 10,
    isFill: true,
    zOrder: index + 1,
    layerTag: '#000000',
    layerColor: '#000000',
  }));

test('drawn, moved, undone and redone: every state comes back as it was', () => {
  driver.tool('RECT').press(0, 0).move(20, 9).release();
  const [drawn] = driver.records();
  expect(drawn).toMatchObject({ type: 'RECT', x: 0, y: 0, width: 20, height: 9, zOrder: 1 });

  // The press meets the top edge of the drawn rectangle. The pointer goes 5 to the right and 30
  // down, so the corner comes from 0, 0 to 5, 30.
  driver.tool('SELECT').press(10, 0).move(15, 30).release();
  const [moved] = driver.records();
  expect(moved).toMatchObject({ x: 5, y: 30 });

  // The whole drag is one step in the history and the drawing another, however many pointer moves
  // they had. So two undos empty the design.
  driver.canvas.undo();
  expect(driver.records()).toEqual([drawn]);
  driver.canvas.undo();
  expect(driver.records()).toEqual([]);
  driver.canvas.redo();
  driver.canvas.redo();
  expect(driver.records()).toEqual([moved]);
});

test.each([
  ['RECT', 0, 50],
  ['CIRCLE', 0, 50],
  ['CIRCLE', 50, 0],
] as const)(
  'a %s that a finger draws as flat as a line can be made by a machine, too',
  async (tool, width, height) => {
    // The shape first gets a real size at 30, 40 and only becomes flat with the last move. A check
    // at the start of the drag alone would not notice it.
    driver.tool(tool).press(10, 20).move(30, 40);
    driver.move(10 + width, 20 + height).release();
    const data = await driver.canvas.getCanvasData({ imageData: false });
    // For a width of 0 and a height of 50 this is M10, 20L10, 70Z: a plain line there and back,
    // for a circle as well.
    const path = `M10, 20L${10 + width}, ${20 + height}Z`;
    expect(data).toMatchObject([{ x: 10, y: 20, width, height, path }]);
  },
);

test('a second finger and a pointer that the system takes leave the design as it was', () => {
  const before = driver.load(squares('a')).records();
  driver.with({ pointerType: 'touch' }).press(5, 5).move(40, 40).frame();
  // Makes sure that the drag had already changed the records. Otherwise the comparison after the
  // second finger would prove nothing.
  expect(driver.records()).not.toEqual(before);
  // Each finger is released under its own id. The first one is still down when the second one
  // leaves, and its late release must not bring the drag back.
  driver.with({ pointerId: 2 }).press(60, 60).release().with({ pointerId: 1 }).release();
  expect(driver.records()).toEqual(before);

  driver.tool('RECT').press(5, 5).move(90, 90).frame().cancel();
  expect(driver.records()).toEqual(before);
  expect(driver.canvas.canUndo).toBe(false);
});

test('Escape and another tool take back a drag; a shape that is being drawn stays as another tool is taken', () => {
  const { canvas } = driver.load(squares('a'));
  const before = driver.records();
  driver.press(5, 5).move(40, 40).frame();
  // The button is still down at Escape, so the release comes after the drag was given up and must
  // not commit it.
  canvas.onEsc();
  driver.release();
  driver.press(5, 5).move(40, 40).frame().tool('RECT').release();
  driver.press(5, 5).move(40, 40).frame();
  canvas.onEsc();
  driver.release();
  expect(driver.records()).toEqual(before);
  expect(canvas.canUndo).toBe(false);

  // The host changes the tool from within the event, while the canvas is still finishing the
  // shape. The shape has to survive that.
  canvas.on('DRAW_DISPLAY_DONE', () => canvas.updateEditMode('SELECT'));
  driver.tool('RECT').press(50, 50).move(70, 70).release();
  // The tool changes in the middle of the drawing. The shape is kept, and as the RECT it was begun
  // as, not as a CIRCLE. With the loaded square that makes three.
  driver.tool('RECT').press(80, 50).move(99, 70).frame().tool('CIRCLE').release();
  expect(driver.records().map(({ type }) => type)).toEqual(['RECT', 'RECT', 'RECT']);
});

// The squares lie at 0 to 10, 20 to 30 and 40 to 50, so x 45 meets c, and x 5 meets a, whose group
// brings b along.
test('the pointer selects: a display with its group, what a rectangle touches, nothing beside them', () => {
  const { canvas } = driver.load(squares('a', 'b', 'c'));
  canvas.createGroup(['a', 'b']);
  const selected = () => canvas.selected.map(({ id }) => id).sort();

  driver.tap(45, 5);
  expect(selected()).toEqual(['c']);
  driver.tap(5, 5);
  expect(selected()).toEqual(['a', 'b']);
  expect(canvas.selectedGroupTags).toHaveLength(1);
  driver.with({ shiftKey: true }).tap(45, 5).with({ shiftKey: false });
  expect(selected()).toEqual(['a', 'b', 'c']);
  driver.tap(100, 100);
  expect(selected()).toEqual([]);
  // Drawn from the lower left to the upper right. It spans x 35 to 60 and y 2 to 20, which cuts c
  // but begins 5 mm after the end of b.
  driver.press(35, 20).move(60, 2).release();
  expect(selected()).toEqual(['c']);
  // The length of one screen pixel in the design. The smallest height of a selection rectangle is
  // checked on the screen, so it has to be converted with the current zoom: 4 pixels select
  // nothing although the rectangle is 70 mm wide, 6 pixels do.
  const pixel = 1 / canvas.viewportScaled;
  driver
    .press(-10, 5)
    .move(60, 5 + 4 * pixel)
    .release();
  expect(selected()).toEqual([]);
  driver
    .press(-10, 5)
    .move(60, 5 + 6 * pixel)
    .release();
  expect(selected()).toEqual(['a', 'b', 'c']);
});

test('a group lies right above its top member, and undo takes it apart', () => {
  const { canvas } = driver.load(squares('a', 'b', 'c', 'd'));
  const before = driver.records();
  canvas.createGroup(['a', 'c']);
  // Member a moves up to lie directly below c, so b, which was between them, ends at the bottom.
  // Square d stays on top.
  expect(driver.records().map(({ id }) => id)).toEqual(['b', 'a', 'c', 'd']);
  expect(canvas.isSelectGroup()).toBe(true);
  canvas.breakGroup();
  expect(canvas.groupMap).toEqual({});
  canvas.undo();
  expect(canvas.isSelectGroup()).toBe(true);
  canvas.undo();
  expect(driver.records()).toEqual(before);
});

test('a removed display comes back as it was, also after other steps', () => {
  const { canvas } = driver.load(squares('a', 'b'));
  canvas.updateSelectedAttributes({ x: 100 }, ['a']);
  canvas.updateSelectedAttributes({ isFill: false }, ['a']);
  // Taken after the two changes. Undoing the removal has to bring back x 100 without a fill, not
  // the square as it was loaded.
  const before = driver.records();
  canvas.selectSpecDisplays(['a']);
  canvas.removeSelected();
  expect(driver.records().map(({ id }) => id)).toEqual(['b']);
  canvas.undo();
  expect(driver.records()).toEqual(before);
  canvas.undo();
  canvas.undo();
  expect(canvas.canUndo).toBe(false);
  expect(driver.records()[0]).toMatchObject({ id: 'a', x: 0, isFill: true });
});

test('attributes: size and place are those of the selection or of each display, an angle is the wanted one', () => {
  const { canvas } = driver.load(squares('a', 'b'));
  const places = () => driver.records().map(({ x, y }) => [x, y]);
  // Sets x for each display by itself, so both squares end at 50.
  canvas.updateDisplayEffect({ x: 50 }, ['a', 'b']);
  expect(places()).toEqual([
    [50, 0],
    [50, 0],
  ]);
  canvas.updateDisplayEffect({ x: 60 }, ['b']);
  // Here x and y are the corner of the common box. It starts at 50 and goes to 0, so each square
  // moves by 50 and b keeps its distance of 10 from a.
  canvas.updateSelectedAttributes({ x: 0, y: 5 }, ['a', 'b']);
  expect(places()).toEqual([
    [0, 5],
    [10, 5],
  ]);

  canvas.selectSpecDisplays(['a']);
  canvas.updateSelectedAttributes({ angle: 10 });
  // The angle is absolute: 10 and then 30 gives 30, not 40.
  canvas.updateSelectedAttributes({ angle: 30 });
  expect(driver.records()[0]!.angle).toBeCloseTo(30);
});

test('a change sends its notices, events and record in this order and with one tag', () => {
  const { canvas } = driver.load(squares('a'));
  const heard: [string, unknown][] = [];
  canvas.registerPlugin({
    name: 'listener',
    // Messages to plugins and events of the canvas go into one list, as only this shows the order
    // between the two kinds.
    onMessage: ({ eventName, data }) =>
      heard.push([eventName, (data as { options?: object }).options ?? data]),
  });
  canvas.on('SELECT_OBJECT_TRANSFORMERED', () => heard.push(['changed', {}]));
  canvas.on('SELECTED_TRANSFORM_COMMIT', () => heard.push(['committed', {}]));
  canvas.on('HISTORY_ADD', ({ actionTag }) => heard.push(['recorded', { actionTag }]));
  canvas.updateSelectedAttributes({ isFill: false }, ['a']);
  expect(heard.map(([name]) => name)).toEqual([
    'DISPLAY_ATTR_CHANGED',
    'changed',
    'committed',
    'recorded',
    'RECORD_ADD',
  ]);
  // The two events without a tag are dropped by the filter. What is left must agree on a single
  // tag, and the next generated id must be a different one.
  const tags = heard.map(([, data]) => (data as { actionTag?: string }).actionTag).filter(Boolean);
  expect(new Set(tags).size).toBe(1);
  expect(canvas.generatorRecordId()).not.toBe(tags[0]);
});

test('a plugin name is registered once, its questions are answered at once, and a removed plugin is silent', () => {
  const { canvas } = driver;
  const messenger = new PluginMessenger(new EventEmitter());
  const received: string[] = [];
  // The plugin is the messenger's own emitter with a name and a handler added, so what the
  // messenger posts reaches the canvas through the object that is registered.
  const plugin = Object.assign(messenger.emitter, {
    name: 'ruler',
    onMessage: ({ eventName }: ChannelMessage) => received.push(eventName),
  });
  canvas.registerPlugin(plugin);
  canvas.registerPlugin(plugin);
  canvas.registerPlugin({ name: 'ruler', onMessage: () => received.push('second') });
  driver.load(squares('a'));
  canvas.selectSpecDisplays(['a']);
  received.length = 0;
  // The answer is the return value of post, without waiting. The single entry in the list below
  // also shows that registering twice did not make the plugin hear twice.
  const reply = messenger.post({ eventName: 'CUR_SELECT_ELES', source: 'ruler' }, { needReply: true });
  expect(reply).toEqual(canvas.selected);
  expect(received).toEqual(['CUR_SELECT_ELES']);

  canvas.unRegisterPluginByName('ruler');
  canvas.registerPlugin(plugin);
  received.length = 0;
  // A listener left over from the first registration would add a second hello.
  plugin.emit('MESSAGE_TO_PLUGIN', { eventName: 'hello' });
  expect(received).toEqual(['hello']);
});

test.each([
  ['zOrder', {}],
  ['angle', 'x'],
  ['scale', { x: null, y: Number.POSITIVE_INFINITY }],
  ['pivot', []],
])('a damaged %s keeps the design in order', (field, value) => {
  const [damaged, ...others] = squares('a', 'b');
  // The second load adds to the design, so c has to find its place above or below a display whose
  // values are damaged.
  driver.load([{ ...damaged!, [field]: value }, ...others]).load(squares('c'));
  const records = driver.records();
  expect(records.map(({ id }) => id).sort()).toEqual(['a', 'b', 'c']);
  for (const { x, y, angle, zOrder } of records)
    expect([x, y, angle, zOrder].every(Number.isFinite)).toBe(true);
});

test('the tool and the selection stay while the host lets the user move the view', () => {
  const before = driver.load(squares('a', 'b')).records();
  const { canvas } = driver;
  canvas.selectSpecDisplays(['a']);
  const selectedIds = () => canvas.selected.map(({ id }) => id);
  const { x } = canvas.viewport;
  canvas.toDragMode();
  driver.press(5, 5).move(25, 5).frame().release();
  expect(canvas.viewport.x).toBeGreaterThan(x);
  canvas.toWheelMode();
  expect([selectedIds(), canvas.modeManager.curMode]).toEqual([['a'], 'SELECT']);
  expect(driver.records()).toEqual(before);
  // Back in wheel mode a tap selects again, and it still meets b after the view has moved.
  driver.tap(25, 5);
  expect(selectedIds()).toEqual(['b']);
  canvas.toDragMode();
  driver.tool('RECT');
  expect(canvas.isDragMode).toBe(false);
});

test('plugins follow a press on the selection, and none beside it', () => {
  const heard: string[] = [];
  const hear = (name: string) => () => void heard.push(name);
  driver.load(squares('a')).canvas.registerPlugin({
    name: 'follower',
    onTransformerPointerDown: hear('down'),
    onTransformerPointerMove: hear('move'),
    onTransformerPointerMoved: hear('moved'),
    onTransformerPointerUp: hear('up'),
  });
  // The press selects the square and starts the drag. A cancelled drag, too, gives plugins their
  // closing call, so none of them waits for an end.
  driver.press(5, 5).move(50, 50).frame().cancel();
  driver.press(100, 100).move(150, 150).frame().release();
  expect(heard).toEqual(['down', 'move', 'moved', 'up']);
});

test('settings of all displays do not apply what was set for new ones only', () => {
  const before = driver.load(squares('a')).records();
  const { canvas } = driver;
  const forNew = { layerTag: '#fe0002', layerColor: '#fe0002', isFill: false, updateCanvasDisplay: false };
  canvas.updateDisplayConfig(forNew);
  // This call lacks the flag and so reaches the loaded square. It may pass on the hover colour
  // only, not the layer and fill remembered from the call before.
  canvas.updateDisplayConfig({ hoverColor: 0 });
  expect(driver.records()).toEqual(before);
});

test('the result of a union takes the attributes of the record that comes with it', () => {
  const before = driver.load(squares('a', 'b')).records();
  const { canvas } = driver;
  const own = { lockRatio: false, sourceId: 'a' };
  const info = { selectedIDs: ['a', 'b'], id: 'a', ...own };
  // The fill is not in the record that is passed; both united squares have it.
  expect(canvas.drawBoolResult('union', 'M0,0L9,0L9,9Z', info)).toMatchObject({ ...own, isFill: true });
  canvas.undo();
  expect(driver.records()).toEqual(before);
});

test('the host gets a new picture together with the notice of it', () => {
  const { canvas } = driver.load([{ id: 'photo', type: 'BITMAP', originWidth: 9, originHeight: 9 }]);
  let heard: unknown;
  // Keeps what the event itself carries. Reading the canvas afterwards would not show whether the
  // picture was already there at the notice.
  canvas.on('SELECTED_TRANSFORM_COMMIT', (_payload, { selectedJSON }) => (heard = selectedJSON));
  canvas.updateSelectedAttributes({ base64: 'data:image/png;base64,AA' }, ['photo']);
  expect(heard).toMatchObject([{ id: 'photo', base64: 'data:image/png;base64,AA' }]);
});
