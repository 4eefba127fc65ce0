/** Any CSS colour, or the name of a custom property ("--…") that holds one, with the given opacity. */
export function colorWithAlpha(color: string, alpha: number): string {
  const value = color.startsWith('--')
    ? getComputedStyle(document.documentElement).getPropertyValue(color).trim()
    : color;
  const probe = document.createElement('span');
  probe.style.color = value;
  document.body.append(probe);
  const [red, green, blue] = getComputedStyle(probe).color.match(/[\d.]+/g) ?? [];
  probe.remove();
  return `rgba(${red}, ${green}, ${blue}, ${alpha})`;
}
