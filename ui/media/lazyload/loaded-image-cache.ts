/** The addresses that were loaded last. They are shown again without a placeholder. */
export class LoadedImageCache {
  private readonly addresses = new Set<string>();

  constructor(private readonly capacity = 100) {}

  has(address: string): boolean {
    return this.addresses.has(address);
  }

  add(address: string): void {
    if (this.has(address)) return;
    if (this.addresses.size >= this.capacity) {
      const [oldest] = this.addresses;
      this.addresses.delete(oldest!);
    }
    this.addresses.add(address);
  }
}
