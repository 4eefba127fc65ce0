import { logger } from '../../bridge/logger';
import { describeElement } from './element-description';

const LOG_DELAY_MS = 300;

const logLater = (name: string, value: unknown) => setTimeout(() => logger.info(name, value), LOG_DELAY_MS);

/** Logs what the user taps and changes anywhere on the page. */
export class EventLogger {
  private static instance: EventLogger | undefined;
  /** Inputs that have hidden their text at some time. An eye button may show it later, but it must not be logged. */
  private readonly secretInputs = new WeakSet<Element>();

  static getInstance(): EventLogger {
    EventLogger.instance ??= new EventLogger();
    return EventLogger.instance;
  }

  start(): void {
    this.stop();
    // Runs before the page's own handlers, as these may change or remove the tapped element.
    window.addEventListener('click', this.onClick, true);
    window.addEventListener('change', this.onChange, true);
  }

  stop(): void {
    window.removeEventListener('click', this.onClick, true);
    window.removeEventListener('change', this.onChange, true);
  }

  onDestroy(): void {
    this.stop();
  }

  private readonly onClick = ({ target }: Event): void => {
    for (const input of document.querySelectorAll('input[type="password"]')) this.secretInputs.add(input);
    if (target instanceof Element) logLater('click', describeElement(target));
  };

  private readonly onChange = ({ target }: Event): void => {
    if (!(target instanceof Element)) return;
    const { value } = target as HTMLInputElement;
    logLater('change', this.isSecret(target) ? '***' : value);
  };

  private isSecret(input: Element): boolean {
    return this.secretInputs.has(input) || input.matches('[type="password"], [data-secret]');
  }
}
