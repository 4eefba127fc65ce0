import { hostPage } from '../contract/host-page';

/**
 * Opens a page of the web: in the app's own web view, or beside the page on a desktop. A link with a target of its own
 * would take the place of the whole app on Android.
 */
export function openLink(link: string): void {
  if (!hostPage.__APP_BUILD__) {
    window.open(link);
    return;
  }
  hostPage.QoApi?.openNative.openWebInApp(link).catch((error) => console.error('a link did not open', error));
}
