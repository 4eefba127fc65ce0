const added = new Set<string>();

/**
 * Adds the styles of a component that loads later, taken in by `import styles from './calendar.css?inline'`:
 * in the kit's own stylesheet every page would load them at start.
 */
export function addStyles(styles: string): void {
  if (added.has(styles)) return;
  added.add(styles);
  const element = document.createElement('style');
  element.textContent = styles;
  document.head.append(element);
}
