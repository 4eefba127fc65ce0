import { createTaggedLogger } from '@/common/log';
import type { TextDisplay } from '../../displays/text/text-display';
import { TextLayout } from '../../text/text-layout';

const log = createTaggedLogger('[ TextEdit ]');

export async function preloadSigns({ style }: TextDisplay, value: string): Promise<void> {
  const { fontFamily, fontSubfamily, fontSource, isUppercase } = style;
  try {
    await TextLayout.preloadFontAndGlyphs([value], { fontFamily, fontSubfamily, fontSource, isUppercase });
  } catch (error) {
    // The text itself logs its missing signs.
    log.warn('A font could not be loaded:', fontFamily, fontSubfamily, error);
  }
}

/**
 * Waits until the signs of a typed text are loaded. Only the newest text is shown, so that signs that load slowly don't
 * bring back a text that the user has already changed.
 */
export class TextWriter {
  private waiting: { text: TextDisplay; value: string } | undefined;

  constructor(private readonly show: (text: TextDisplay, value: string) => void) {}

  get isWaiting(): boolean {
    return !!this.waiting;
  }

  async write(text: TextDisplay, value: string): Promise<void> {
    const own = { text, value };
    this.waiting = own;
    await preloadSigns(text, value);
    if (this.waiting === own) this.finish();
  }

  /** Shows a waiting text at once, as the edit ends or the history goes back. */
  finish(): void {
    const { waiting } = this;
    this.waiting = undefined;
    if (!waiting) return;
    if (waiting.text.destroyed) log.log('text object changed, skip');
    else this.show(waiting.text, waiting.value);
  }

  cancel(): void {
    this.waiting = undefined;
  }
}
