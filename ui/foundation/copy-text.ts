/** Older web views have no clipboard to write to, only the copy command. */
function copySelected(text: string): boolean {
  const field = Object.assign(document.createElement('textarea'), { value: text });
  field.style.cssText = 'position: fixed; top: -100px';
  document.body.append(field);
  try {
    field.select();
    return document.execCommand('copy');
  } finally {
    field.remove();
  }
}

/** Answers whether the text is in the clipboard. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return copySelected(text);
  }
}
