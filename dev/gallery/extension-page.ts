import type { AppContext } from 'vue';
import { resolveMessage } from '@/common/messages';
import { extAppContextHolder } from '@/ext-framework/core/base/ui-app-context';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import { extUi } from '@/ext-framework/widgets/ext-ui';
import hostMessages from '@/main/lang/kTranslator/en/language.json';

/** Gives the widgets of the extensions what the host gives them: its components and its texts. */
export function prepareExtensionPage(context: AppContext): void {
  extAppContextHolder.setAppContext(context);
  extUi.i18nStr = (key, args = {}) => {
    const text = resolveMessage(sharedMessages.en, key) ?? resolveMessage(hostMessages, key) ?? key;
    return String(text).replace(/\{ ?(\w+) ?\}/g, (_, name) => String(args[name] ?? ''));
  };
}
