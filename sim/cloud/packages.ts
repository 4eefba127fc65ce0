/** A firmware package that the maker has published. */
export interface PublishedPackage {
  /** Absent for the machine's own firmware, whatever its app calls it. */
  contentId?: string;
  version: string;
  notes: { en: string; zh: string };
  content: Uint8Array;
  /** The download differs from what was published. */
  isDamaged?: boolean;
  /** Its download stops half way, without an end. */
  stalls?: boolean;
}

/** The packages for each machine and its accessories, by the machine's serial number. */
export class PackageCatalogue {
  private readonly offers = new Map<string, (() => PublishedPackage[])[]>();

  /** `offer` answers the packages that are newer than the machine's own. It is called at every check for updates. */
  add(sn: string, offer: () => PublishedPackage[]): void {
    this.offers.set(sn, [...(this.offers.get(sn) ?? []), offer]);
  }

  for(sn: string): PublishedPackage[] {
    return (this.offers.get(sn) ?? []).flatMap((offer) => offer());
  }
}
