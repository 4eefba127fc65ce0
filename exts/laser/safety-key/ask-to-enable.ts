import { h } from 'vue';
import { openLink } from '@/ext-framework/widgets/open-link';
import { translate } from '@/ext-framework/widgets/translate';
import { userConfirms } from '@/ext-framework/widgets/user-confirms';
import type { LaserWith } from '../device/laser-with';
import { helpLink } from '../installation';
import { KEY_NAME } from './start-checks';

/** This text is also the key of its translations. */
const TEXT = `启用后需搭配${KEY_NAME}才可进入加工。
开启后，自动对焦、走边框、离线加工等功能将被禁用，确定要开启该模式吗？`;

/** Asks the user whether he wants to work with the safety key from now on. */
export async function askToEnableSafetyKey({ config }: LaserWith): Promise<boolean> {
  const href = config.supportUrls.interlockName ?? helpLink('/support/MD/tutorial');
  const linkStyle = 'display: block; margin-top: 12px; color: var(--ovd-primary-color)';
  const onClick = (event: Event) => {
    event.preventDefault();
    openLink(href);
  };
  const link = h('a', { href, style: linkStyle, onClick }, translate(`如何使用${KEY_NAME}`));
  return userConfirms({
    title: translate('device.modal.tip'),
    message: () => h('div', { style: 'white-space: pre-line' }, [translate(TEXT), link]),
    messageAlign: 'left',
    cancelButtonText: translate('t7k_app.cancel'),
    confirmButtonText: translate('device.modal.confirm'),
  });
}
