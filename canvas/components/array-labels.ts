import { pickFields } from '@/common/plain-data';
import type { Rect } from '../geometry/types';
import { TextLayout } from '../text/text-layout';
import type { DisplayPatch } from '../vocab/display-json';
import { DisplayType } from '../vocab/display-types';
import type { LinearOptions } from './batch-creator';

export interface ArrayLabelOptions {
  /** As fractions of a cell's shorter side. */
  fontSizeScale: number;
  subTitleScale: number;
  /** The gap between cells and labels, and the one between labels and titles. */
  coordinateSpace: number;
  coordinateLabelSpace: number;
  minFontSize: number;
  minSubTitleSize: number;
}

export interface ArrayAxis {
  /** 0 is above or to the left of the grid. */
  direction: number;
  title: string;
  /** One label for each column or row. */
  label: string[];
}

export type LabelledArray = LinearOptions & {
  title: string;
  xCoordinate: ArrayAxis;
  yCoordinate: ArrayAxis;
  label: ArrayLabelOptions;
};

const LOOK = ['layerColor', 'layerTag', 'lineColor', 'fillColor', 'originColor', 'visible'];
const FONT = 'Lato';
const PT_PER_MM = 72 / 25.4;

/** The labels of columns and rows, the axes' titles and the main one, around a grid of copies. Sizes in millimetres. */
export function arrayLabels(source: DisplayPatch, cell: Rect, options: LabelledArray): DisplayPatch[] {
  const { title, xCoordinate: columns, yCoordinate: rows, label } = options;
  const { colNum, colSpace, rowNum, rowSpace } = options;
  const { coordinateSpace: gap, coordinateLabelSpace: labelGap } = label;
  const grid = {
    width: cell.width * colNum + colSpace * (colNum - 1),
    height: cell.height * rowNum + rowSpace * (rowNum - 1),
  };
  const side = Math.min(cell.width, cell.height);
  const labelSize = Math.max(side * label.fontSizeScale, label.minFontSize);
  const titleSize = Math.max(side * label.subTitleScale, label.minSubTitleSize);
  const look = pickFields(source, LOOK);
  const make = (text: string, size: number, x: number, y: number, angle = 0): DisplayPatch => {
    const style = { fontSize: size * PT_PER_MM };
    return { ...look, type: DisplayType.TEXT, text, style, angle, x, y };
  };

  const isAbove = columns.direction === 0;
  const columnTop = isAbove ? cell.y - labelSize - gap : cell.y + grid.height + gap;
  const columnLabels = columns.label.map((text, at) => {
    const centre = cell.x + cell.width / 2 + at * (cell.width + colSpace);
    return make(text, labelSize, centre - textSize(text, labelSize).width / 2, columnTop);
  });
  const columnTitle = textSize(columns.title, titleSize);
  const middle = cell.x + grid.width / 2;
  const columnTitleTop = isAbove ? columnTop - gap - columnTitle.height : columnTop + labelSize + gap;

  const isLeft = rows.direction === 0;
  const right = cell.x + grid.width + gap;
  const widths = rows.label.map((text) => textSize(text, labelSize).width);
  const rowLabels = rows.label.map((text, at) => {
    const y = cell.y + cell.height / 2 - labelSize / 2 + at * (cell.height + rowSpace);
    return make(text, labelSize, isLeft ? cell.x - widths[at]! - gap : right, y);
  });
  const rowTitle = textSize(rows.title, titleSize);
  const beside = Math.max(0, ...widths) + labelGap;
  const rowTitleLeft = isLeft ? cell.x - gap - rowTitle.height - beside : right + beside;

  const mainTitle = textSize(title, titleSize);
  const mainTop = isAbove
    ? columnTop - columnTitle.height - mainTitle.height - 2 * gap
    : cell.y - gap - mainTitle.height;
  return [
    ...columnLabels,
    make(columns.title, titleSize, middle - columnTitle.width / 2, columnTitleTop),
    ...rowLabels,
    // Turned so that it reads upwards.
    make(rows.title, titleSize, rowTitleLeft, cell.y + grid.height / 2 + rowTitle.width / 2, 270),
    make(title, titleSize, middle - mainTitle.width / 2, mainTop),
  ];
}

/** The size at which the text is shown. Without its font it has no width yet. */
function textSize(text: string, size: number) {
  const metrics = TextLayout.measureTextJSON(text, { fontFamily: FONT, fontSize: size * PT_PER_MM });
  if (!metrics) return { width: 0, height: size };
  const { width, height, fontScale } = metrics;
  return { width: width * fontScale, height: height * fontScale };
}
