/*
 * Connects the SET_KEEP_ALIVE_MESSAGE event to the extension's tip methods, with display options
 * that depend on the build.
 */
import type { KeepAliveMessageData } from '../../contract/ext-events';
import { hostPage } from '../../contract/host-page';
import type { ExtMessageBase } from './ext-message-base';

/** Shows and clears the extension's tip when its own events ask for that. */
export function installKeepAliveHook(ext: ExtMessageBase): void {
  ext.on('SET_KEEP_ALIVE_MESSAGE', (message) => {
    console.log('++++ deviceExt keepAlive:', message);
    const tip: KeepAliveMessageData = message || {};
    // Tested before the scene, so scene 1 without content still clears the tip. With content,
    // scene 1 leaves the tip untouched.
    if (!tip.content) ext.cleanKeepAliveMessage();
    else if (tip.scene === 1) return;
    else if (hostPage.__APP_BUILD__) ext.showKeepAliveMessage({ ...tip, type: 'html', bckWhiteColor: true });
    else ext.showKeepAliveMessage({ ...tip, teleport: '#processTab' });
  });
}
