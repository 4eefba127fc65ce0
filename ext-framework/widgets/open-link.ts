import { hostPage } from '../contract/host-page';

/**
 * Opens a web page: on the phone in the app's own web view, on a desktop in a new tab. On Android, a normal link with a
 * target would replace the whole app.
 */
export function openLink(link: string): void {
  if (!hostPage.__APP_BUILD__) {
    window.open(link);
    return;
  }
  hostPage.QoApi?.openNative.openWebInApp(link).catch((error) => console.error('a link did not open', error));
}
