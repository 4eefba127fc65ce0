import { hostPage } from '../../contract/host-page';

type Properties = Record<string, unknown>;

const trackAs = (name: string) => (properties: Properties) => hostPage.sensors?.track(name, properties);

// These events are frequent, so they aren't written to the console.

export const trackToast = trackAs('toast');
export const trackAccessoryConnect = trackAs('connectAccessories');
export const trackSelfCheck = trackAs('deviceSelfCheck');
export const trackProcessingResult = trackAs('processingResult');

/** Sets properties that are sent with every later event. */
export function registerTrackPage(properties: Properties): void {
  hostPage.sensors?.registerPage?.(properties);
}
