/*
 * Feeds the renderer's pointer events to one PointerManager and answers double clicks with an
 * editor and a plugin call. A gesture keeps the object chosen at its first press, and a cancel
 * that comes from the canvas goes to the same object. Presses, moves and lifts are followed once
 * the surface is ready.
 */
import type { Container, FederatedPointerEvent } from 'pixi.js';
import type { CanvasContext } from '../core/canvas-context';
import type { PointerInput } from '../core/pointer-input';
import { openByDoubleClick } from './double-click';
import type { GestureInput, InteractionEvent } from './gestures/gesture-input';
import { PointerManager } from './gestures/pointer-manager';

const FOLLOWED = ['pointerdown', 'pointermove', 'pointerup'] as const;

/**
 * Gestures are emitted by the object under the first finger, or by the view if there is none. Tools and handles get the
 * events first.
 */
export function followGestures(context: CanvasContext): () => void {
  const { surface, view } = context;
  const manager = new PointerManager();
  let held: Container | undefined;

  const follow = (event: FederatedPointerEvent) => {
    manager.forgetLost(event.nativeEvent as PointerEvent);
    // This has to come after forgetLost, which may empty the list, and before processPointer,
    // which adds the press. A second finger finds one pointer there and keeps the target.
    if (manager.pointers.length === 0) held = event.target === surface.stage ? view : event.target;
    manager.processPointer(event as unknown as InteractionEvent, held);
  };
  // The scene graph doesn't listen to `pointercancel`.
  const cancel = (nativeEvent: PointerEvent) => manager.processPointer({ nativeEvent }, held);

  void surface.ready.then(() => {
    // This emitter gets an event after it went through the scene graph, even if a handler stopped
    // it there.
    const seen = surface.renderer?.events.rootBoundary.dispatch;
    for (const type of FOLLOWED) seen?.on(type, follow);
  });
  surface.canvas?.addEventListener('pointercancel', cancel);
  view.on('DOUBLE_CLICK', (event: InteractionEvent, { srcEvent }: GestureInput) =>
    doubleClick(context, event.global ?? { x: 0, y: 0 }, srcEvent as PointerEvent),
  );
  return () => surface.canvas?.removeEventListener('pointercancel', cancel);
}

function doubleClick(context: CanvasContext, { x, y }: { x: number; y: number }, event: PointerEvent): void {
  const { plugins, view } = context;
  const { pointerId, button, shiftKey = false, ctrlKey = false, altKey = false, metaKey = false } = event;
  const pointerType = event.pointerType as PointerInput['pointerType'];
  const screen = { x, y };
  const keys = { shiftKey, ctrlKey, altKey, metaKey };
  const input = {
    phase: 'down',
    pointerId,
    pointerType,
    button,
    screen,
    world: view.toWorld(screen),
    ...keys,
  } as const;
  // With shift held no editor opens, but the plugins are still called. They come second, so the
  // mode may already have changed.
  if (!shiftKey) openByDoubleClick(context, input);
  plugins.call('onViewportDoubleClick', input, view);
}
