/*
 * Has the kit turn measured points into surfaces and keeps them in the app data folder, from which
 * curved jobs copy them. Points are grouped into columns before they go to the kit. A plane
 * surface comes back in the reply and is stored here, whereas for a cylinder the kit exchanges
 * files. The unfolded view names the cylinder's file, so the cylinder must be measured first.
 */
import { GcodeFileLayout } from './file-layout';
import type { JobPlatform } from './platform';

export interface SurfacePoint {
  x: number;
  y: number;
  z: number;
}

export interface MeasuredPoint extends SurfacePoint {
  colIndex: number;
}

/** The points of a surface, from its last row and column to the first. */
export interface Surface {
  points: SurfacePoint[];
  range: { col: number; row: number };
}

/**
 * The outer index is the column in what goes to the kit, but the row in the cylinder surface that
 * comes back.
 */
type Grid = SurfacePoint[][];

/** Has the kit lay a surface through measured points, and keeps it for the jobs that follow. */
export async function genSurface(
  platform: JobPlatform,
  input: { densityPoints: readonly MeasuredPoint[]; tension: number; smoothness: number },
): Promise<Surface> {
  const { fs, zqm, appDataPath } = platform;
  // Emptied first, so that after a failure no job can pick up the surface of an earlier
  // measurement.
  await fs.emptyAppDirSync(`${appDataPath}/curve`, true);
  // A smoothness of 3 gives 60 divisions each way, and a tension of 5 is passed as 0.5.
  const divisions = input.smoothness * 20;
  const result = await zqm.zqmHandle('GenSurfaceSync', {
    measureJson: JSON.stringify(groupByColumn(input.densityPoints)),
    divX: divisions,
    divY: divisions,
    tension: input.tension / 10,
  });
  if (!result?.ResultJson) throw new Error('The surface could not be computed.');
  const surfaceJson = String(result.ResultJson);
  await fs.writeData(`${appDataPath}/${GcodeFileLayout.surfacePath}`, surfaceJson);
  // The range repeats the divisions asked for; it is not counted from the points.
  return { points: reversed(JSON.parse(surfaceJson)), range: { col: divisions, row: divisions } };
}

/** The same for a body that turns on the rotary axis. */
export async function genCylSurface(
  platform: JobPlatform,
  input: { densityPoints: readonly MeasuredPoint[] },
): Promise<Surface> {
  const { fs, zqm, appDataPath } = platform;
  const { cylMeasureJsonPath, cylSurfJsonPath, cylJsonPath } = GcodeFileLayout;
  await fs.emptyAppDirSync(`${appDataPath}/cyl_curve`, true);
  await fs.writeData(
    `${appDataPath}/${cylMeasureJsonPath}`,
    JSON.stringify(groupByColumn(input.densityPoints)),
  );
  const result = await zqm.zqmHandle('GenCylSurfaceSync', {
    measureJson: `${appDataPath}/${cylMeasureJsonPath}`,
    surfJson: `${appDataPath}/${cylSurfJsonPath}`,
    cylJson: `${appDataPath}/${cylJsonPath}`,
  });
  platform.logger.info('GenCylSurfaceSync', result);
  const grid = (await fs.read2JSON(`${appDataPath}/${cylSurfJsonPath}`)) as Grid;
  // Here the range is counted from the grid itself, and an empty grid gives 0 for both.
  return { points: reversed(grid), range: { col: grid[0]?.length ?? 0, row: grid.length } };
}

/** Has the kit draw the views of the measured body. */
export async function genUnfoldedView({ zqm, appDataPath }: JobPlatform): Promise<void> {
  const { cylJsonPath, cylTopViewPath, cylUnfoldedViewPath, cylBorderViewPath } = GcodeFileLayout;
  await zqm.zqmHandle('GenerateUnfoldedViewSync', {
    dst_cyl_file: `${appDataPath}/${cylJsonPath}`,
    top_view_file: `${appDataPath}/${cylTopViewPath}`,
    unfolded_view_file: `${appDataPath}/${cylUnfoldedViewPath}`,
    border_box_file: `${appDataPath}/${cylBorderViewPath}`,
  });
}

/**
 * Column indices 0, 1, 0 give two columns, the first with the first and third point in their given
 * order. A skipped index leaves a hole, which JSON.stringify writes as null.
 */
function groupByColumn(points: readonly MeasuredPoint[]): Grid {
  const columns: Grid = [];
  for (const { x, y, z, colIndex } of points) {
    columns[colIndex] ??= [];
    columns[colIndex].push({ x, y, z });
  }
  return columns;
}

/**
 * Rows [a, b] and [c, d] become d, c, b, a. As flat makes a new array, the grid keeps its order.
 */
const reversed = (grid: Grid) => grid.flat().reverse();
