/*
 * Supplies a starting design and a table of named user actions for taking a canvas through random
 * sequences. Each action draws its choices from roll when it runs, acts through the driver or
 * straight on the canvas, and looks up its targets in the design as it then is. Clipboard,
 * selection, tool, open edits and temporary copies carry over from one action to the next. With a
 * repeatable roll, a run can be replayed if the actions come in the same order; one draw more or
 * less shifts the later choices.
 */
import { boolOp } from '../geometry/bool-op';
import { AnchorType } from '../geometry/path-contours';
import { parsePathString } from '../geometry/path-data';
import { writePath } from '../geometry/path-text';
import { simplifyPath } from '../geometry/simplify-path';
import type { DisplayPatch } from '../vocab/display-json';
import { AlignType, LayerOrderAction, ToolMode } from '../vocab/tools';
import type { Roll } from './dice';
import type { CanvasDriver } from './driver';

export const LAYERS = ['#000000', '#fe0002', '#2366ff'];
const DRAWN = ['RECT', 'CIRCLE', 'LINE', 'STAR', 'REGULAR_POLYGON'] as const;
const ORDERS = Object.values(LayerOrderAction);

/** Three by two pixels. In Node the picture never loads, but its display works otherwise. */
const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAMAAAACCAIAAAASFvFNAAAAGklEQVR42mNgYGBQZWDwAlIMpgyqptxepmIACz8Bn00xlcIAAAAASUVORK5CYII=';

/**
 * The colour doubles as the tag, so 'hide a layer' can find the displays of a layer by the same
 * string.
 */
export const layered = (layerColor: string) => ({ layerTag: layerColor, layerColor });
const TEXT: DisplayPatch = { text: 'HELLO', style: { fontFamily: 'Noto', fontSubfamily: 'Regular' } };
/**
 * zOrder runs from 1 to 7, which fixes the order from the bottom up. The props of the first
 * component fill the placeholders in its template and operation: with width 20 and count 2 it asks
 * for two columns and two rows of parts 20 wide. The nested one combines turns of 25 and 15
 * degrees with an uneven scale, so the order in which these are applied shows in the result.
 */
export const START: DisplayPatch[] = [
  { type: 'RECT', id: 'rect', x: 10, y: 10, width: 60, height: 40, zOrder: 1, ...layered(LAYERS[0]!) },
  { type: 'CIRCLE', id: 'circle', x: 90, y: 20, width: 50, height: 50, zOrder: 2, ...layered(LAYERS[1]!) },
  {
    type: 'PATH',
    id: 'path',
    x: 160,
    y: 30,
    angle: 20,
    dPath: 'M0,0H30V30H0ZM10,10Q20,5 20,20H10ZM50,0L90,10L70,40Z',
    isFill: true,
    zOrder: 3,
    ...layered(LAYERS[2]!),
  },
  {
    type: 'COMPONENT',
    id: 'component',
    offsetX: 200,
    offsetY: 150,
    props: { width: { value: 20 }, count: { value: 2 } },
    template: [{ type: 'RECT', id: 'part', offsetX: 0, offsetY: 0, width: '{{width}}', height: 10 }],
    operations: [{ key: 'linearArray', params: { colNum: '{{count}}', rowNum: 2 } }],
    zOrder: 4,
    ...layered(LAYERS[1]!),
  },
  {
    type: 'BITMAP',
    id: 'photo',
    base64: PICTURE,
    originWidth: 300,
    originHeight: 200,
    x: 250,
    y: 40,
    scale: { x: 0.3, y: 0.3 },
    zOrder: 5,
    ...layered(LAYERS[2]!),
  },
  {
    ...TEXT,
    type: 'TEXT',
    id: 'text',
    x: 20,
    y: 200,
    zOrder: 6,
    ...layered(LAYERS[0]!),
  },
  {
    type: 'COMPONENT',
    id: 'nested',
    offsetX: 300,
    offsetY: 200,
    angle: 25,
    scale: { x: 1.2, y: 0.8 },
    template: [
      { type: 'RECT', id: 'plate', offsetX: 0, offsetY: 0, width: 20, height: 10, isFill: true },
      {
        type: 'COMPONENT',
        id: 'inner',
        offsetX: 10,
        offsetY: 5,
        angle: 15,
        template: [
          { type: 'RECT', offsetX: 0, offsetY: 0, width: 9, height: 9, isFill: true },
          { type: 'PATH', offsetX: 5, offsetY: 0, dPath: 'M0,0H9V9H0Z', visible: false, visibleState: false },
        ],
      },
    ],
    operations: [{ key: 'linearArray', params: { colNum: 2, rowNum: 1 } }],
    zOrder: 7,
    ...layered(LAYERS[0]!),
  },
];

/** Each step is a single tap, drag or button of the user. */
export function createSteps(driver: CanvasDriver, roll: Roll): Record<string, () => unknown> {
  const { canvas } = driver;
  // x stays within 0 to 379 and y within 0 to 289, so each point lies inside the driver's world of
  // 388 by 300.
  const point = () => [roll(380), roll(290)] as const;
  // An empty list gives undefined in spite of the type, because roll(0) is 0 and there is no
  // element 0. Steps that may meet an empty design or no groups therefore test the result.
  const one = <T>(list: readonly T[]) => list[roll(list.length)]!;
  const someId = () => one(driver.records().map(({ id }) => id));
  /** One id, or none in an empty design. */
  const someIds = () => [someId()].filter((id) => id !== undefined);
  // Leaves the pointer down, so the caller decides how the gesture ends. The frame in the middle
  // runs what the first move has queued; what the second move queues is still waiting on return.
  const drag = () => {
    driver.press(...point()).move(...point());
    driver.frame().move(...point());
    return driver;
  };
  /** At a corner of the box around the selection. */
  const pullHandle = () => {
    // With nothing selected no press is sent, yet the callers still send a release, which the
    // canvas has to accept on its own.
    if (canvas.selected.length === 0) return;
    const { x, y } = one(canvas.transformer.worldBox.hull);
    driver.press(x, y).move(...point());
    driver.frame();
  };
  // Finger 2 goes down while finger 1 is held, and lifts first. The driver keeps its hand settings
  // and its last point between calls, so finger 1 is lifted where finger 2 was, and the pointer id
  // and mouse type have to be restored for later steps.
  const disturb = (begin: () => void) => {
    driver.with({ pointerType: 'touch' });
    begin();
    driver.with({ pointerId: 2 }).press(...point());
    driver.move(...point()).frame();
    driver.release().with({ pointerId: 1 }).release().with({ pointerType: 'mouse' });
  };
  const someNode = () => one(canvas.getCurEditorPathInfo()?.points.flat() ?? [])?.position;
  // Shared by copy, cut and paste across steps. A paste before the first copy passes on an empty
  // list.
  let clipboard: { records: DisplayPatch[]; options: object } = { records: [], options: {} };
  const copy = () => {
    const options = { groupTags: canvas.getSelectedGroupTags(), pasteGroupMap: canvas.getPasteGroupMap() };
    // Five records at most, so that copying everything and pasting it again and again cannot
    // double the design each time.
    clipboard = { records: canvas.exportSelectedJSON().slice(0, 5), options };
  };
  return {
    draw: () => {
      driver.tool(one(DRAWN));
      drag().release();
    },
    'take a tool': () => driver.tool(one([...DRAWN, ToolMode.DRAG])),
    'select tool': () => driver.tool(ToolMode.SELECT),
    drag: () => drag().release(),
    'drag again': () => drag().release(),
    'drag, cancelled': () => drag().cancel(),
    'drag, escaped': () => {
      // Escape comes while the pointer is down, so the release arrives after the canvas has dealt
      // with it. The drags with undo and with another tool follow the same pattern.
      drag();
      canvas.onEsc();
      driver.release();
    },
    'drag, then a second finger': () => disturb(drag),
    'drag, undone under way': () => {
      drag();
      canvas.undo();
      driver.release();
    },
    'drag, then another tool': () => {
      drag();
      driver.tool(one([...DRAWN, ToolMode.DRAG, ToolMode.PEN]));
      driver.release();
    },
    tap: () => driver.tap(...point()),
    'tap another': () => {
      // The driver keeps shift set until it is cleared; without the second call, later taps would
      // be shift-taps too.
      driver.with({ shiftKey: true }).tap(...point());
      driver.with({ shiftKey: false });
    },
    zoom: () => canvas.setZoom(1 + roll(5)),

    align: () => canvas.align(one(Object.values(AlignType))),
    flip: () => canvas.flipSelected({ flipX: roll(2) === 0, flipY: roll(2) === 0 }),

    'select all': () => canvas.selectAll(),
    group: () => canvas.createGroup(),
    'place as one': () =>
      canvas.placeDisplay({ width: 20 + roll(100), offsetX: one(['left', 'center', 'right']) }),
    ungroup: () => canvas.breakGroup(),
    turn: () => canvas.updateSelectedAttributes({ angle: roll(360) }),
    resize: () => canvas.updateSelectedAttributes({ width: 1 + roll(200) }),
    place: () => canvas.updateSelectedAttributes({ x: roll(300), y: roll(200) }),
    fill: () => canvas.updateSelectedAttributes({ isFill: roll(2) === 0 }),
    'change the layer': () => canvas.updateSelectedAttributes(layered(one(LAYERS))),
    'hide a layer': () => {
      const layerTag = one(LAYERS);
      const displays = canvas.getViewportDisplayObjects().filter((display) => display.layerTag === layerTag);
      const layerAttributes = { layerTag, visible: roll(3) > 0 };
      canvas.updateDisplayObjectsAttributes({ layerAttributes }, { displayObjectsQuery: displays });
    },

    nudge: () => canvas.translateSelected({ deltaX: roll(3) - 1, deltaY: roll(3) - 1 }),
    scale: () => {
      // Factors run from 0.25 to 2.25 in quarters, separately for each axis: a roll of 3 gives 1,
      // and 0 cannot occur.
      const scale = { x: (1 + roll(9)) / 4, y: (1 + roll(9)) / 4 };
      canvas.scaleDisplayObjects({ query: someIds(), scale, scaleStroke: roll(2) === 0 });
    },

    order: () => canvas.changeSelectedLayer(one(ORDERS)),
    'drop in the layer panel': () =>
      canvas.updateDisplaysZOrderAfterZOrder([someId(), someId()], one([undefined, someId()]), roll(3) === 0),
    'hide or show': () => canvas.toggleVisibleState(),
    'hide or show one': () => canvas.toggleVisibleStateByIds([someId()]),
    'show all': () => canvas.showInvisible(),
    'lock or unlock': () => canvas.toggleLockState(),
    'edit a group': () => {
      const tag = one(Object.keys(canvas.getGroupMap()));
      if (tag) canvas.editGroupById(tag, { visible: roll(2) === 0, enableTransform: roll(3) > 0 });
    },

    copy,
    paste: () => {
      // Inside an edit only the records are passed on. Outside, the group tags and the paste map
      // stored with them go along.
      if (canvas.modeManager.curSubEditMode) canvas.onPaste(clipboard.records);
      else canvas.importCopyPasteData(clipboard.records, clipboard.options);
    },
    delete: () => {
      // Removes something in about one of three runs, which keeps the design from emptying
      // quickly. The settle call follows either way, for an open edit that has one.
      if (roll(3) === 0 && canvas.selected.length > 0) canvas.removeSelected();
      canvas.modeManager.curSubEditMode?.settle?.();
    },
    'edit the contours': () => {
      const target = one(driver.records().filter(({ type }) => type === 'PATH'));
      if (target) canvas.updateSubEditMode('COMPOUND_PATH_EDIT', { target: target.id });
    },
    'edit the parts': () => {
      // Entered only from outside an edit, unlike the steps for contours, nodes and texts, which
      // may ask for one edit while another is open.
      if (canvas.modeManager.curSubEditMode) return;
      const target = one(driver.records().filter(({ type }) => type === 'COMPONENT'));
      if (target) canvas.updateSubEditMode('COMPONENT_EDIT', { target: target.id, willRecord: true });
    },
    'select in the edit': () => {
      const scope = canvas.modeManager.curSubEditMode?.selectScope;
      if (typeof scope === 'object' && scope.length > 0) canvas.selected = [one(scope)];
    },
    'edit the nodes': () => {
      const target = one(driver.records().filter(({ type }) => type !== 'TEXT'));
      if (target) canvas.updateSubEditMode('VECTOR_EDITOR', { display: target.id });
    },
    'take the pen': () => driver.tool(ToolMode.PEN),
    'draw with the pen': () => {
      driver.tool(ToolMode.PEN);
      for (let count = 2 + roll(4); count > 0; count--) driver.tap(...point());
    },
    'drag a node': () => {
      const node = someNode();
      if (!node) return;
      driver.press(node.x, node.y).move(...point());
      driver.release();
    },
    'drop a node on another': () => {
      const [node, other] = [someNode(), someNode()];
      if (!node || !other) return;
      driver.press(node.x, node.y).move(other.x, other.y);
      driver.release();
    },
    'change the nodes': () => {
      canvas.updateAnchorType(one(Object.values(AnchorType)));
      canvas.toggleVectorEditorTool({ name: 'Cutting', args: { available: roll(3) === 0 } });
    },
    'simplify the path': () => {
      const path = canvas.getCurEditorPathInfo()?.path;
      // Goes on in only one of four cases, since a tolerance of 5 can take away much of a path
      // that other steps work on.
      if (!path || roll(4) > 0) return;
      const commands = simplifyPath(parsePathString(path), { tolerance: 5 });
      canvas.updateCurEditorPath({ path: writePath(commands) }, { needRecord: true });
    },
    'write a text': () => {
      driver.tool('TEXT').tap(...point());
    },
    'edit a text': () => {
      const target = one(driver.records().filter(({ type }) => type === 'TEXT'));
      if (target) canvas.updateSubEditMode('TEXT_EDIT', { target: target.id });
    },
    type: () => {
      if (canvas.modeManager.curSubEditModeName !== 'TEXT_EDIT') return;
      if (roll(4) === 0) canvas.selectAll();
      if (roll(3) === 0) canvas.removeSelected();
      else canvas.onPaste(one(['H', 'ELL', ' ', 'O\nO', 'LOL']));
      // Half a second later.
      canvas.modeManager.curSubEditMode?.settle?.();
    },
    'style a text': () => {
      if (canvas.modeManager.curSubEditMode) return;
      const target = one(driver.records().filter(({ type }) => type === 'TEXT'));
      // The whole list is built before one entry is picked, so the rolls of the other entries are
      // used up as well. curveY is exactly 0 in at least a third of the cases, which roll(200) -
      // 100 alone would rarely give.
      const style = one([
        { fontSize: 20 + roll(80) },
        // This font never loads.
        { fontFamily: 'Late' },
        { letterSpacing: roll(200) - 50, leading: roll(50) },
        { align: one(['left', 'center', 'right']) },
        { curveX: roll(100), curveY: roll(3) === 0 ? 0 : roll(200) - 100 },
        { isUppercase: roll(2) === 0 },
        { isWeld: roll(2) === 0 },
      ]);
      if (target) canvas.updateDisplayObjectsAttributes({ style }, { displayObjectsQuery: [target.id] });
    },
    'pull a gradient': () => {
      const plugin = canvas.editGradient({ isStroke: roll(2) === 0 });
      plugin?.edit((editor) => {
        if (roll(2) === 0) editor.updateGradientType(one(['linear', 'radial']));
        editor.addColorScale(1, roll(0xffffff), roll(100) / 100);
        editor.rotateColorScale();
      });
    },
    'close the gradient': () => canvas.endGradientEdit(),
    'lay copies in a grid': () => {
      // Limits growth: three selected displays in a grid of two by one already make six.
      if (canvas.selected.length > 3) return;
      const grid = { colNum: 2, colSpace: roll(9), rowNum: 1, rowSpace: 0 };
      canvas.batchCreateOnTemp('createLinerArrays', grid);
      canvas.finishBatchCreate(roll(3) === 0, roll(2) === 0);
    },
    'try copies in a circle': () => {
      if (canvas.selected.length > 3) return;
      const [x, y] = point();
      const circle = { x, y, copies: 1 + roll(3), start: roll(360), step: 60, rotateSelf: roll(2) === 0 };
      // Left open, unlike the grid above, so other steps can run before 'take or drop the copies'
      // ends it.
      canvas.batchCreateOnTemp('createRadialArrays', circle);
    },
    // This may come much later, when the originals no longer exist.
    'take or drop the copies': () => canvas.finishBatchCreate(roll(2) === 0, roll(2) === 0),
    'add a picture': () => {
      if (canvas.modeManager.curSubEditMode) return;
      const [x, y] = point();
      const size = { originWidth: 100 + roll(400), originHeight: 100, scale: { x: 0.2, y: 0.2 } };
      const record = { type: 'BITMAP', base64: PICTURE, x, y, ...size, ...layered(one(LAYERS)) };
      // Adding, selecting and recording are separate calls. Recording comes last, when the picture
      // is already selected.
      const pictures = canvas.addDisplayToContainerByJSON([record]);
      canvas.selected = pictures;
      canvas.recordOperationLog(pictures);
    },
    'change a picture': () => {
      const target = one(driver.records().filter(({ type }) => type === 'BITMAP'));
      const change = one([
        { brightness: roll(100) - 50 },
        { isGray: roll(2) === 0 },
        { colorInverted: roll(2) === 0 },
        { filterList: one([[], ['sketch'], ['halftone']]) },
      ]);
      if (target) canvas.updateDisplayObjectsAttributes(change, { displayObjectsQuery: [target.id] });
    },
    'paint with a gradient': () => {
      const stops = [0, 1].map((offset) => ({ color: roll(0xffffff), alpha: roll(11) / 10, offset }));
      const gradient = { type: one(['linear', 'radial'] as const), stops, angle: roll(360) };
      const paint = { paintType: 'gradient' as const, visible: true, gradient };
      canvas.updateSelectedAttributes(roll(2) === 0 ? { fill: paint } : { stroke: paint });
    },
    // From a panel of the host, whatever is being edited.
    'take an outline': () => {
      canvas.drawOutline('M10,10H90V80H10Z');
      canvas.confirmOutline();
    },
    'use a template': () => {
      // Takes between one and seven displays from the end of START, as the start index is at most
      // 6.
      const displays = START.slice(roll(START.length));
      const place = { offsetX: one(['left', 'center', 'right']), width: 20 + roll(90) };
      canvas.importCanvasJSONAsTemplate({ canvasData: { displays }, placeOption: place });
    },
    // The result of reading a drawing: paths in a group, placed together.
    'open a drawing': () => {
      if (canvas.modeManager.curSubEditMode) return;
      const [x, y] = point();
      // At least the last path remains, since roll(3) is at most 2. The paths are placed 9 apart,
      // and only the first one left is filled.
      const paths = ['M0,0H30V9Z', 'M5,5C9,0 20,0 20,9', 'M0,0L40,40'].slice(roll(3));
      const drawing = paths.map((dPath, at) => ({ type: 'PATH', dPath, x: x + 9 * at, y, isFill: at === 0 }));
      canvas.selected = canvas.addDisplayToContainerByJSON(drawing);
      canvas.recordOperationLog(canvas.selected);
      canvas.createGroup();
    },
    'make a compound path': () => canvas.makeCompoundPath(),
    'make paths': () => canvas.toPath(),
    'take apart': () =>
      one([canvas.releaseCompoundPath, canvas.releaseText, () => canvas.explodeComponent()])(),
    // From a panel of the host, whatever is being edited.
    'make a path of one': () => canvas.toPath(someIds()),
    'remove one': () => canvas.removeElements(someIds(), true),
    unite: () => {
      if (canvas.selected.length < 2) return;
      const op = one(['union', 'difference', 'xor'] as const);
      const info = canvas.getBoolEleInfo(op, undefined, { mode: 'skia' });
      // Without skiaData the design stays as it is. Otherwise boolOp computes the path here, and
      // the same info goes back to the canvas with the result.
      if (info.skiaData) canvas.drawBoolResult(op, boolOp(info.skiaData).dPath, info);
    },
    'change a component': () => {
      const target = one(driver.records().filter(({ type }) => type === 'COMPONENT'));
      // New values for the placeholders of the first component in START: a count of 3 asks for
      // three columns. The pick may also be the nested component, whose templates use neither.
      const props = { width: { value: 5 + roll(30) }, count: { value: 1 + roll(3) } };
      if (target) canvas.updateDisplayObjectsAttributes({ props }, { displayObjectsQuery: [target.id] });
    },
    'make a mask': () => {
      if (canvas.modeManager.curSubEditMode) return;
      const photo = driver.records().find(({ type }) => type === 'BITMAP');
      // The second id may be that of the photo itself, and without a photo the earlier selection
      // stays, so the action below has to cope with unsuitable selections.
      if (photo) canvas.selectSpecDisplays([photo.id, someId()]);
      canvas.selectedBuildAndStartEditMaskAction();
    },
    'edit or release the mask': () => {
      if (canvas.modeManager.curSubEditMode) return;
      const photo = driver.records().find(({ type }) => type === 'BITMAP');
      if (photo) canvas.selectSpecDisplays([photo.id]);
      // The picked method is called without its canvas, so both have to work without a receiver.
      // The same holds for the methods in 'take apart'.
      one([canvas.selectedStartEditMaskAction, canvas.selectedReleaseMaskAction])();
    },
    'pull a handle': () => {
      pullHandle();
      driver.release();
    },
    'pull a handle, then a second finger': () => disturb(pullHandle),
    'tap twice': () => {
      const [x, y] = point();
      // The driver's clock stands at 0, so no time passes between the two taps on the same spot.
      driver.tap(x, y).tap(x, y);
    },
    'add a project': () => {
      // Puts up to two displays of the design into it once more. The originals are still there, so
      // the added ones need new ids.
      const project = canvas.exportCanvasProjectJSON();
      const displays = project.displays.slice(0, 2);
      // Before any other step, something without a step of its own belongs to the initial state.
      const needRecord = roll(2) === 0 || !(canvas.canUndo || canvas.canRedo);
      const options = { createNewID: true, needRecord, fromProjectInit: false };
      canvas.importCanvasProjectJSON({ ...project, displays }, options);
    },
    'add a text': () =>
      canvas.addTextToViewport(
        { offsetX: 'center', offsetY: 'center' },
        { ...TEXT, ...layered(one(LAYERS)) },
      ),
    'lock one': () => canvas.toggleLockStateByIds(someIds()),
    rename: () => {
      const tag = one(Object.keys(canvas.getGroupMap()));
      if (tag && roll(2) === 0) canvas.editGroupById(tag, { groupName: `group ${roll(9)}` });
      else canvas.updateDisplayEffect({ name: `name ${roll(9)}` }, someIds(), { needRecord: true });
    },
    'add what a match found': () => {
      if (canvas.modeManager.curSubEditMode) return;
      const records = canvas.exportSelectedJSON().slice(0, 2);
      if (records.length > 0) canvas.addShapeMatchResult([records, records[0]!]);
    },
    'fit into a box': () => {
      if (canvas.selected.length < 2) return;
      canvas.fitObjsWithinBox({ container: one(['last', 'first']), separate: roll(2) === 0 });
    },
    'keep the ratio': () => canvas.updateLockAspectRatio(),
    'select in the layer panel': () => {
      const tag = one(Object.keys(canvas.getGroupMap()));
      const [member] = canvas.getElementsByGroupTag(tag ?? '');
      if (member && roll(2) === 0) canvas.selectSameGroup(member);
      else canvas.updateSelectedByIds(someIds());
    },
    'select several': () => {
      canvas.isMultiSelectMode = !canvas.isMultiSelectMode;
    },
    cut: () => {
      // Inside an edit the cut is left to the canvas, and the clipboard of these steps stays as it
      // was. Outside, copy has to come first, because it reads the selection that is then removed.
      if (canvas.modeManager.curSubEditMode) {
        canvas.onCut();
        canvas.modeManager.curSubEditMode.settle?.();
        return;
      }
      copy();
      canvas.removeElements('selected', true);
    },
    escape: () => canvas.onEsc(),

    undo: () => canvas.undo(),
    redo: () => canvas.redo(),
    'undo several': () => {
      // Up to seven in a row, which may be more than the history holds, so undo is also called
      // with nothing left to take back.
      for (let count = roll(8); count > 0; count--) canvas.undo();
    },
    'redo several': () => {
      for (let count = roll(8); count > 0; count--) canvas.redo();
    },
  };
}
