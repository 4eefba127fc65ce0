/*
 * Shows a single HTML button on the page and reports clicks on it through a callback. The element
 * is made at the first `show` and then reused: `hide` only makes it invisible, while `destroy`
 * takes it off the page.
 */
import { DELETE_BUTTON_ELEMENT_ID as ID } from './cut-line-look';

const SIZE = 24;
const BESIDE = 6;
const ABOVE = 28;

const BIN =
  '<svg width="16" height="16" viewBox="0 0 16 16" fill="none" stroke="#e5484d" stroke-width="1.4" ' +
  'stroke-linecap="round" stroke-linejoin="round"><path d="M2.500 4h11M6 4V2.500h4V4M4 4l.6 9.500h6.800L12 4M6.700 6.500v4.500M9.300 6.500v4.500"/></svg>';

/** Lies over the canvas beside a line, where the pointer met it. */
export class DeleteButton {
  private element?: HTMLElement;

  constructor(private readonly onPress: () => void) {}

  show({ x, y }: { x: number; y: number }): void {
    this.element ??= this.create();
    // The line may end at the edge of a phone's screen, where the button would be cut off.
    const left = Math.min(x + BESIDE, window.innerWidth - SIZE - BESIDE);
    // In a window 400 pixels wide, a pointer at 390 would put the button at 396; it is held at
    // 370, which leaves 6 pixels free. `flex` also makes the centring set in `create` work.
    Object.assign(this.element.style, { display: 'flex', left: `${left}px`, top: `${y - ABOVE}px` });
  }

  hide(): void {
    if (this.element) this.element.style.display = 'none';
  }

  destroy(): void {
    this.element?.remove();
    this.element = undefined;
  }

  private create(): HTMLElement {
    const element = document.createElement('div');
    element.id = ID;
    element.innerHTML = BIN;
    Object.assign(element.style, {
      ...{ position: 'fixed', width: `${SIZE}px`, height: `${SIZE}px`, borderRadius: '6px', zIndex: '10' },
      ...{ alignItems: 'center', justifyContent: 'center', cursor: 'pointer', touchAction: 'none' },
      ...{ background: '#fff', boxShadow: '0 0 10px rgba(0, 0, 0, 0.2)' },
    });
    element.addEventListener('click', (event) => {
      event.stopPropagation();
      // The button doesn't hide itself; `CutLinePointer` does that before it removes the line.
      this.onPress();
    });
    document.body.append(element);
    return element;
  }
}
