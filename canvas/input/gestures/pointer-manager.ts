import type { Container } from 'pixi.js';
import {
  computeInputData,
  createSession,
  type GestureInput,
  type GestureSession,
  InputFlag,
  type InteractionEvent,
  type PointerSample,
  type RawInput,
} from './gesture-input';
import {
  DoubleClickRecognizer,
  type GestureRecognizer,
  LongPressRecognizer,
  PanRecognizer,
  PinchRecognizer,
  TwoFingerTapRecognizer,
} from './recognizers';

const FLAGS: Record<string, InputFlag> = {
  pointerdown: InputFlag.START,
  pointermove: InputFlag.MOVE,
  pointerup: InputFlag.END,
  pointercancel: InputFlag.CANCEL,
  pointerout: InputFlag.CANCEL,
  pointerleave: InputFlag.CANCEL,
  pointerover: InputFlag.CANCEL,
};

/** Recognizes gestures from pointer events. It has to get every event, even those that a handle stops. */
export class PointerManager {
  /** The pointers that are down. */
  readonly pointers: PointerSample[] = [];
  session: GestureSession = createSession();
  readonly recognizers: readonly GestureRecognizer[] = [
    new TwoFingerTapRecognizer(),
    new LongPressRecognizer(),
    new DoubleClickRecognizer(),
    new PinchRecognizer(),
    new PanRecognizer(),
  ];

  /**
   * When the first finger of a new touch comes down, removes pointers that still seem to be down. They were lifted while the
   * phone was asleep.
   */
  forgetLost({ type, isPrimary, pointerType }: PointerSample): void {
    if (type !== 'pointerdown' || !isPrimary) return;
    for (const lost of this.pointers.filter((pointer) => pointer.pointerType === pointerType)) {
      const { pointerId, button, pageX, pageY, timeStamp } = lost;
      const nativeEvent = { type: 'pointercancel', pointerId, pointerType, button, pageX, pageY, timeStamp };
      this.processPointer({ nativeEvent });
    }
  }

  /** Other mouse buttons, and pointers that aren't pressed, make no gestures. */
  processPointer(interactionEvent: InteractionEvent, displayObject?: Container): void {
    const { nativeEvent: event } = interactionEvent;
    const eventType = FLAGS[event.type.toLowerCase()];
    if (eventType === undefined) return;
    const at = this.pointers.findIndex(({ pointerId }) => pointerId === event.pointerId);
    const isPress = eventType === InputFlag.START && (event.button === 0 || event.pointerType === 'touch');
    if (at < 0 && !isPress) return;
    this.pointers[at < 0 ? this.pointers.length : at] = event;

    const isAlone = this.pointers.length === 1;
    const isEnd = eventType === InputFlag.END || eventType === InputFlag.CANCEL;
    this.processInput({
      pointers: this.pointers,
      changedPointers: [event],
      pointerType: event.pointerType,
      eventType,
      srcEvent: event,
      interactionEvent,
      displayObject,
      isFirst: eventType === InputFlag.START && isAlone,
      isFinal: isEnd && isAlone,
    });
    if (isEnd) this.pointers.splice(this.pointers.indexOf(event), 1);
  }

  processInput(raw: RawInput): void {
    if (raw.isFirst) this.session = createSession();
    const { session } = this;
    const input = computeInputData(session, raw);
    this.recognize(input);
    session.prevInput = input;
  }

  recognize(input: GestureInput): void {
    for (const recognizer of this.recognizers) recognizer.recognize(input);
  }
}
