const added = new Set<string>();

/**
 * Adds the styles of a component that is loaded later, imported by `import styles from './calendar.css?inline'`. In the
 * kit's own stylesheet, every page would load them at the start.
 */
export function addStyles(styles: string): void {
  if (added.has(styles)) return;
  added.add(styles);
  const element = document.createElement('style');
  element.textContent = styles;
  document.head.append(element);
}
