import { escapeHtml } from '@/common/escape-html';

/** The body of the error help dialog. */
export const errorHelpTemplate = `
<div style="display: flex; flex-direction: column; white-space: normal">
  <div style="color: var(--ovd-text-primary)">{content}</div>
  <div style="color: var(--ovd-text-tertiary)">{code}</div>
  <a href="{url}" style="color: var(--ovd-primary-color); text-decoration: none; font-weight: normal">{helpText}</a>
  <img src="{base64}" alt="" style="align-self: center; width: 50%" />
</div>`;

export interface ErrorHelp {
  /** The translated text, which may contain markup. */
  content?: string;
  /** The line with the error's code. */
  code?: string;
  url?: string;
  helpText?: string;
  /** Data address of the picture. */
  base64?: string;
}

/** Fills in the template. Codes and addresses come from devices and settings, so they are escaped. */
export function errorHelpHtml({
  content = '',
  code = '',
  url = '',
  helpText = '',
  base64 = '',
}: ErrorHelp): string {
  const link = isWebAddress(url) ? url : '';
  const values: Record<string, string> = {
    content,
    code: escapeHtml(code),
    url: escapeHtml(link),
    // Without an address the link is left out, as a tap on it would reload the page.
    helpText: link && helpText,
    base64: escapeHtml(base64),
  };
  return errorHelpTemplate.replace(/\{(\w+)\}/g, (_, name: string) => values[name] ?? '');
}

/** Addresses without a scheme are allowed, and otherwise only those of the web. */
function isWebAddress(url: string): boolean {
  // Browsers skip blanks and control characters in a scheme, so it is judged without them.
  // biome-ignore lint/suspicious/noControlCharactersInRegex: see above
  const scheme = /^([^/?#:]*):/.exec(url.replace(/[\u0000-\u0020]/g, ''))?.[1];
  return scheme === undefined || /^https?$/i.test(scheme);
}
