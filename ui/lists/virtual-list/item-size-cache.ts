export interface ItemPosition {
  index: number;
  offset: number;
  size: number;
}

/**
 * Sizes and offsets of all items, of which only a few are ever measured. Stores how much these differ from the estimate, in
 * a binary indexed tree. So even in a long list, setting a size and searching for an offset only take a few steps.
 */
export class ItemSizeCache {
  totalCount = 0;
  private readonly measured = new Map<number, number>();
  private differences = new Float64Array(1);

  constructor(readonly estimatedSize: number) {}

  get positions(): ItemPosition[] {
    return this.getAll();
  }

  /** Forgets every measured size. */
  init(count: number): void {
    this.totalCount = count;
    this.measured.clear();
    this.differences = new Float64Array(count + 1);
  }

  clear(): void {
    this.init(0);
  }

  update(index: number, size: number): boolean {
    if (!(index >= 0 && index < this.totalCount)) return false;
    const difference = size - this.sizeOf(index);
    if (difference === 0) return false;
    this.measured.set(index, size);
    this.add(index, difference);
    return true;
  }

  batchUpdate(sizes: readonly { index: number; size: number }[]): boolean {
    return sizes.filter(({ index, size }) => this.update(index, size)).length > 0;
  }

  get(index: number): ItemPosition | undefined {
    if (!(index >= 0 && index < this.totalCount)) return undefined;
    return { index, offset: this.offsetOf(index), size: this.sizeOf(index) };
  }

  getAll(): ItemPosition[] {
    let end = 0;
    return Array.from({ length: this.totalCount }, (_, index) => {
      const size = this.sizeOf(index);
      end += size;
      return { index, offset: end - size, size };
    });
  }

  /** The first item that begins at or after the offset. If there is none, the last item. */
  findIndex(offset: number): number {
    let before = 0;
    let sum = 0;
    for (let step = 2 ** Math.floor(Math.log2(this.totalCount || 1)); step >= 1; step /= 2) {
      const next = before + step;
      if (next > this.totalCount) continue;
      const end = sum + this.differences[next]! + step * this.estimatedSize;
      if (end >= offset) continue;
      before = next;
      sum = end;
    }
    const first = offset > 0 ? before + 1 : 0;
    return Math.max(0, Math.min(first, this.totalCount - 1));
  }

  getTotalSize(): number {
    return this.offsetOf(this.totalCount);
  }

  getCount(): number {
    return this.totalCount;
  }

  /** Computes all offsets again from the sizes. */
  recalculate(): void {
    this.differences.fill(0);
    for (const [index, size] of this.measured) this.add(index, size - this.estimatedSize);
  }

  private sizeOf(index: number): number {
    return this.measured.get(index) ?? this.estimatedSize;
  }

  private offsetOf(index: number): number {
    let sum = index * this.estimatedSize;
    for (let at = index; at > 0; at -= at & -at) sum += this.differences[at]!;
    return sum;
  }

  private add(index: number, difference: number): void {
    for (let at = index + 1; at <= this.totalCount; at += at & -at) this.differences[at]! += difference;
  }
}
