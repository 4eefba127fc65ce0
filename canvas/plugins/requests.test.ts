/*
 * Sends requests through the real channels of a canvas and checks the replies and their effects.
 * Before each test, a new driver loads a box and a path with two contours, and a probe is
 * registered as a plugin. The probe posts requests with a messenger and records the messages that
 * reach onMessage. Replies come back before ask returns, so no test has to wait.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { EventEmitter } from '@/common/events';
import type { ChannelEvents, ChannelMessage } from '../core/channels';
import type { Display } from '../displays/display';
import { CanvasDriver } from '../testing/driver';
import { PluginMessenger } from './plugin-messenger';

/** A plugin that hears everything and asks. */
class Probe extends EventEmitter<ChannelEvents> {
  readonly name = 'probe';
  readonly heard: ChannelMessage[] = [];
  private readonly messenger = new PluginMessenger(this);

  onMessage(message: ChannelMessage): void {
    // Replies to the probe end up here as well, because its own MESSAGE_TO_PLUGIN events are
    // relayed to the canvas's channel and from there to all plugins.
    this.heard.push(message);
  }

  ask<T>(eventName: string, data?: unknown): T {
    // Only a reply under the key "result" is returned. Requests that answer under another key, or
    // not at all, give undefined.
    return this.messenger.post({ eventName, data, source: this.name }, { needReply: true }) as T;
  }
}

let driver: CanvasDriver;
let probe: Probe;
beforeEach(() => {
  // The mock is declared further down, which works because this callback runs only after the whole
  // module has been evaluated.
  driver = new CanvasDriver({ vectorEditorConfig: { lifeCycleConfig: { onAnchorTypeChange } } });
  const layer = { layerTag: '#000000', layerColor: '#000000' };
  driver.load([
    { ...layer, id: 'box', type: 'RECT', x: 0, y: 0, width: 20, height: 10, isFill: true, zOrder: 1 },
    { ...layer, id: 'path', type: 'PATH', x: 50, y: 0, dPath: 'M0,0H10V10H0ZM30,0H40V10H30Z', zOrder: 2 },
  ]);
  probe = new Probe();
  driver.canvas.registerPlugin(probe);
});
afterEach(() => driver.destroy());

const onAnchorTypeChange = vi.fn();
const idsOf = (displays: Iterable<Display>) => [...displays].map(({ id }) => id);
/**
 * Throws no error for an unknown id, but gives undefined despite its type.
 */
const find = (id: string) => [...probe.ask<Iterable<Display>>('QUERY', { targets: [id] })][0]!;

test('displays are found, measured and hit', () => {
  // An id that matches nothing is left out of the result and doesn't make the request fail.
  expect(idsOf(probe.ask('QUERY', { targets: ['path', 'nobody'], containers: ['viewport'] }))).toEqual([
    'path',
  ]);
  // The path is in the viewport, so neither the temporary layer nor an unknown container yields
  // it.
  expect(idsOf(probe.ask('QUERY', { targets: ['path'], containers: ['tempLayer', 'cellar'] }))).toEqual([]);
  expect(idsOf(probe.ask('GET_ELEMENT', { options: { displays: 'all' } }))).toEqual(['box', 'path']);
  expect(probe.ask('GET_DISPLAY_DPATH', { displays: [find('box')], options: { keepCurve: true } })).toEqual([
    expect.stringMatching(/^M0,0/),
  ]);
  // The path stands at x 50 and its second contour starts at 30, so x 80 is on that contour's left
  // edge, which has index 1.
  const hit = { ele: find('path'), point: { x: 80, y: 5.5 } };
  expect(probe.ask('HIT_PATH_ON_POINT', hit)).toMatchObject({ index: 1, closestPoint: { x: 80, y: 5.5 } });
  // The contours end at y 10, so this point is 40 or more away from both.
  expect(probe.ask('HIT_PATH_ON_POINT', { ...hit, point: { x: 70, y: 50 } })).toBeUndefined();
  expect(probe.ask('HIT_PATH_ON_POINT', {})).toBeNull();

  const answers: unknown[] = [];
  // HIT_ELEMENT replies under "element", which ask doesn't return, so the test listens for the
  // reply itself. The check before the cast lets null through as an answer.
  probe.on('MESSAGE_TO_PLUGIN', ({ element }) => answers.push(element && (element as Display).id));
  probe.ask('HIT_ELEMENT', { point: { x: 5, y: 5 } });
  probe.ask('HIT_ELEMENT', { point: { x: 5, y: 50 } });
  expect(answers).toEqual(['box', null]);
});

test('a curve is hit at its nearest point, at the end of a segment with both that meet there', () => {
  const answers: { hitDisplayInfos: { curveIdx: number; curveCpInfos: unknown[] }[]; pointInLine: object }[] =
    [];
  probe.on('MESSAGE_TO_PLUGIN', ({ hitResult }) => answers.push(hitResult as never));
  // The first point is 0.5 above the middle of the bottom side, the second is close to the corner
  // at 80, 0, and the third is 10 away from both contours.
  for (const [x, y] of [
    [85, 9.5],
    [80.3, 0.2],
    [70, 5],
  ]) {
    probe.ask('HIT_CURVE_ON_DISPLAY', { point: { x, y } });
  }
  const [onSide, onCorner, beside] = answers;
  expect(onSide).toMatchObject({ pointInLine: { x: 85, y: 10 } });
  expect(onSide!.hitDisplayInfos).toMatchObject([{ curveIdx: 1, displayId: 'path', hitCenterPoint: true }]);
  expect(onCorner).toMatchObject({ pointInLine: { x: 80, y: 0 } });
  // Two segments meet in the corner, so both are reported.
  expect(onCorner!.hitDisplayInfos[0]!.curveCpInfos).toHaveLength(2);
  expect(beside).toBeNull();
});

test('displays are made on the current layer, put in place and taken away', () => {
  driver.canvas.updateDisplayConfig({ layerTag: '#fe0002', layerColor: '#fe0002' });
  const options = { dPath: 'M0,0H5V5Z' };
  const made = probe.ask<Display>('CREATE', { params: { type: 'PATH', options }, withLayerTag: true });
  expect(made).toMatchObject({ layerTag: '#fe0002', layerColor: '#fe0002' });
  // An unknown type makes no display, and so no reply is sent.
  expect(probe.ask('CREATE', { params: { type: 'CLOUD' } })).toBeUndefined();
  expect(probe.ask('CUR_LAYER_CONFIG', { attrs: ['layerTag'] })).toEqual({ layerTag: '#fe0002' });

  // One display is passed alone here and in a list below, as both forms are allowed. With the two
  // that were loaded, there are now three.
  probe.ask('ADD_CHILD', { objs: made, type: 'viewport' });
  expect(driver.records()).toHaveLength(3);
  probe.ask('REMOVE_CHILD', { objs: [made], type: 'viewport' });
  const ids = probe.ask('IMPORT_DISPLAY_JSON', {
    data: driver.records().slice(0, 1),
    options: { createNewID: true, returnType: 'id' },
  });
  // The copy gets a new id and is the last record.
  expect(ids).toEqual([driver.records().at(-1)!.id]);
  // With needRecord, the removal goes into the history, so undo brings the path back.
  probe.ask('DESTROY', { objs: [find('path')], options: { needRecord: true } });
  driver.canvas.undo();
  expect(driver.records().map(({ id }) => id)).toContain('path');
});

test('a message without data, or with wrong data, does no harm', () => {
  // Changed beforehand, so that the default opacity of 1 has a visible effect.
  find('box').alpha = 0.3;
  probe.ask('DISPLAY_TRANSLUCENT');
  expect(find('box').alpha).toBe(1);
  expect(probe.heard).toContainEqual({ eventName: 'DISPLAY_TRANSLUCENT', data: { opacity: 1 } });

  let box!: { visible: boolean };
  // This plugin exists only to get hold of the transformer, which init receives as its second
  // argument.
  driver.canvas.registerPlugin({
    name: 'box',
    init: (_view, transformer) => {
      box = transformer as typeof box;
    },
  });
  // A value that isn't a boolean leaves the visibility as it was.
  probe.ask('TRANSFORMER_CHANGE_VISIBLE', 'no');
  expect(box.visible).toBe(true);
  probe.ask('TRANSFORMER_CHANGE_VISIBLE', false);
  expect(box.visible).toBe(false);

  // The name "constructor" is inherited by ordinary objects, so it would be found if the lookup
  // didn't ask for own keys. The query after the loop shows that the channel still works.
  for (const name of ['QUERY', 'constructor', 'CREATE', 'NOTHING']) expect(probe.ask(name)).toBeUndefined();
  expect(idsOf(probe.ask('QUERY', { targets: ['box'] }))).toEqual(['box']);
});

test('guide lines follow the plugin that draws them, and the host is told of the vector editor', () => {
  const models = () =>
    probe.heard
      .splice(0)
      .filter(({ eventName }) => eventName === 'TOGGLE_MODEL')
      .map(({ data }) => (data as { model: string }).model);
  probe.ask('UPDATE_INTERNAL_DATA');
  driver.canvas.registerPlugin({ name: 'TangentLineViewPlugin' });
  probe.ask('UPDATE_INTERNAL_DATA');
  probe.ask('UPDATE_INTERNAL_DATA', { model: 'vectorEdit' });
  // Without a model in the data, the answer depends on whether the tangent line plugin is
  // registered. A given model wins even while it is.
  expect(models()).toEqual(['normal', 'tangentLine', 'vectorEdit']);

  probe.ask('EVENT_TRACKING', { eventName: 'anchorTypeChanged', type: 'STRAIGHT' });
  probe.ask('EVENT_TRACKING', { eventName: 'addNode' });
  // Only the change of the anchor type reaches the host's callback, with the type as its sole
  // argument.
  expect(onAnchorTypeChange.mock.calls).toEqual([['STRAIGHT']]);
});
