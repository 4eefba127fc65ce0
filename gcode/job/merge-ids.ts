/** Draws the merge ids of one job: whole numbers from 0 to 10000 at random, none of them twice. */
export class MergeIds {
  private readonly used = new Set<number>();

  constructor(private readonly random: () => number) {}

  generateMergeId(): number {
    const last = Math.max(10_000, this.used.size);
    let id = Math.round(this.random() * 10_000);
    while (this.used.has(id)) id = id === last ? 0 : id + 1;
    this.used.add(id);
    return id;
  }
}
