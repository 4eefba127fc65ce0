import type { ExtDefinition } from './contract/definition';
import type { DeviceInfo } from './contract/device-info';
import type { Platform } from './contract/platform';
import { DeviceExtBase } from './core/base/device-ext-base';
import type { ExtContexts } from './core/base/ext-context-base';
import type { ExtParts } from './core/base/parts';
import type { MessageCatalogue } from './messages/catalogue';
import { sharedMessages } from './messages/shared-messages';
import { standardParts } from './standard-parts';

/**
 * The base class of every model's `Ext`. It gets the definition of the model, and may get parts of the model's own. `Info`
 * is the type of the device information of its line.
 */
export class DeviceExt<Info extends DeviceInfo = DeviceInfo> extends DeviceExtBase<Info> {
  override lang: MessageCatalogue = sharedMessages;

  constructor(
    definition: ExtDefinition,
    contexts: ExtContexts,
    platform: Platform,
    ownParts: Partial<ExtParts> = {},
  ) {
    super(definition, contexts, platform, { ...standardParts, ...ownParts });
  }
}
