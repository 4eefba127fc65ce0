/*
 * Turns the issues that findInkIssues reports into texts for the user. One function answers just
 * the key for the first issue; the other two translate all issues, grouped by road, for one print
 * mode or for the whole printer. They answer undefined when nothing is wrong, so callers can test
 * the result directly.
 */
import type { Translate } from '@/ext-framework/contract/app-context';
import { UvSku } from '../model/hardware';
import type { InkTank } from '../uv-info';
import { type FoundIssue, findInkIssues, type InkIssue, type InkRoad, inkColorKey } from './ink-slots';

type Tanks = readonly InkTank[] | undefined;

const key = (name: string) => `device.pv220.${name}`;

/**
 * The Record type of these three tables makes the compiler ask for a text in each of them when
 * InkIssue gains a member.
 */
const firstKeys: Readonly<Record<InkIssue, string>> = {
  not_in_place: key('ink_not_in_place'),
  insufficient: key('ink_insufficient'),
  mismatch: key('ink_tank_mismatch'),
};
const statusKeys: Readonly<Record<InkIssue, string>> = {
  not_in_place: key('not_in_place'),
  insufficient: key('status_ink_insufficient'),
  mismatch: key('status_ink_mismatch'),
};
const guideKeys: Readonly<Record<InkIssue, string>> = {
  not_in_place: key('missing'),
  insufficient: key('insufficient'),
  mismatch: key('ink_tank_mismatch'),
};

/**
 * A Set keeps the order of insertion, so roads and their issues stay in the order in which they
 * were found.
 */
function byRoad(issues: readonly FoundIssue[]): [InkRoad, FoundIssue[]][] {
  const roads = [...new Set(issues.map(({ road }) => road))];
  return roads.map((road) => [road, issues.filter((found) => found.road === road)]);
}

export function firstInkIssueKey(mode: string, sku: unknown, road1: Tanks, road2: Tanks): string | undefined {
  const [first] = findInkIssues(mode, sku, road1, road2);
  return first && firstKeys[first.issue];
}

/** All that is wrong with the inks of a print mode, one line for each road. */
export function buildInkIssueMessage(
  t: Translate,
  mode: string,
  sku: unknown,
  road1: Tanks,
  road2: Tanks,
): string | undefined {
  const lines = byRoad(findInkIssues(mode, sku, road1, road2)).map(([road, issues]) => {
    const entries = issues.map(
      ({ color, issue }) => `${t(inkColorKey(color, road, sku))} ${t(statusKeys[issue])}`,
    );
    // The road's number is part of the key, so each road needs its own translation.
    return `${t(key(`ink_road_short_${road}`))}：${entries.join('、')}`;
  });
  return lines.join('\n') || undefined;
}

function guideRoadKey(road: InkRoad, sku: unknown): string {
  // Road 1 gets a numbered name only where the second road holds UV ink too.
  if (road === 1) return key(sku === UvSku.DOUBLE_UV ? 'guide.ink_road_uv1' : 'guide.ink_road_uv');
  return key(sku === UvSku.DOUBLE_UV_DTG ? 'guide.ink_road_dt' : 'guide.ink_road_uv2');
}

/** The same for all inks of the printer, in one line. */
export function buildInkGuideSummary(
  t: Translate,
  sku: unknown,
  road1: Tanks,
  road2: Tanks,
): string | undefined {
  // UV_PRINT already covers both roads of a DOUBLE_UV. With a garment head it covers road 1 only,
  // and DTG_PRINT adds road 2, so no issue is found twice.
  const modes = sku === UvSku.DOUBLE_UV_DTG ? ['UV_PRINT', 'DTG_PRINT'] : ['UV_PRINT'];
  const found = modes.flatMap((mode) => findInkIssues(mode, sku, road1, road2));
  const roads = byRoad(found).map(([road, issues]) => {
    const entries = issues.map(
      ({ color, issue }) => `${t(inkColorKey(color, road, sku))}: ${t(guideKeys[issue])}`,
    );
    return `${t(guideRoadKey(road, sku))}(${entries.join('、')})`;
  });
  return roads.join('、') || undefined;
}
