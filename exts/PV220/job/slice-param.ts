/*
 * Turns the settings of one element into an order for the slicer, along with a description of each
 * picture that the slicer is to make. `getSliceParamAndLayerDes` takes the ink plan, splits it
 * into layers and derives both results from that same list, which keeps the number and order of
 * the described pictures in step with the ordered slices. The other methods work out single values
 * for it: chamfer, kind of white, shrink in pixels and the pictures of a layer. Lengths come in as
 * mm and leave as whole pixels through `mmToPx`.
 */
import { ownEntry } from '@/common/records';
import { UvSku } from '../model/hardware';
import { DEFAULT_WHITE_SHRINK, printableInks, whiteInks } from '../model/inks';
import {
  chamferCurveType,
  printKindByProcessingType,
  readWhiteKind,
  SPOT_COLOR_MODE,
  type WhiteInkKind,
} from '../model/print-parameters';
import { colourIntervalOf, ROLL_RESOLUTION, sliceHeightOf } from '../model/slice-heights';
import { MM_PER_INCH } from './export-scale';
import { getCommonInkLayers, isRaisedKind, whiteShrinkOf } from './ink-layers';
import { type ElementSettings, type PrintJob, roundMm } from './print-settings';
import { inksOfSlices, type SlicedLayer, slicedLayersOf } from './slice-layers';

/**
 * `img` ends up as `image_name` and `mask` as `depth_name`; the `mask_name` of the order stays
 * empty.
 */
export interface LayerImages {
  img: string;
  mask: string;
}

/** File names are those in the element's folder. */
export interface SliceRequest extends ElementSettings {
  inputDir: string;
  outputDir: string;
  sourceImg: string;
  depthImg: string;
  /** A picture that covers the whole area of a raised print in white. */
  reliefWhiteBaseImg?: string;
  /**
   * A missing type, or one without an entry in the table, is printed as 'PLANE_PRINT'.
   */
  processingType?: string;
  /**
   * Needed for flat prints in spot colour, one entry for each layer in the order of the plan.
   */
  customLayeredImgs?: LayerImages[];
  depthNormalize: boolean;
  /** How many pixels of the pictures make a mm. */
  mmToPx: number;
}

/**
 * Describes one slice, not one ink layer, so a layer with 5 repeats gives at least 5 of these.
 */
export interface LayerDescription {
  inkMode: string;
  repeat: 1;
  imgName: string;
}

/** The order for the slicer to slice one element. */
export interface SliceParam {
  input_dir: string;
  output_dir: string;
  dpi: number;
  chamfer_mode: string;
  chamfer_radius: number;
  png_compression_level: 0;
  /**
   * One entry for each ink layer, from the bottom; the slices within it are given by its
   * `slice_count`.
   */
  layer_parameters: object[];
}

/**
 * The width is held between 0 and 1 mm before it becomes pixels. At 10 pixels per mm, 0.5 gives 5,
 * while 3 gives 10 and -1 gives 0.
 */
export const chamferRadiusOf = ({ edgeWidth = 0 }: ElementSettings, mmToPx: number): number =>
  Math.round(Math.min(Math.max(edgeWidth, 0), 1) * mmToPx);

/**
 * A missing chamfer counts as 'vertical', but a name that the table does not have switches the
 * chamfer off.
 */
export const chamferModeOf = ({ edgeChamfer = 'vertical' }: ElementSettings): string =>
  ownEntry(chamferCurveType, edgeChamfer) ?? 'none';

/** The kind of white ink that a printer with several kinds uses. */
export const whiteKindOf = (
  { whiteInkType }: ElementSettings,
  { settings, printer }: PrintJob,
): WhiteInkKind | undefined =>
  readWhiteKind(whiteInkType) ?? readWhiteKind(settings.whiteInkType) ?? readWhiteKind(printer.whiteInkType);

export function getSliceParamAndLayerDes(
  request: SliceRequest,
  job: PrintJob,
): { sliceParam: SliceParam; layerDesItems: LayerDescription[] } {
  const { mmToPx } = request;
  const printType = ownEntry(printKindByProcessingType, request.processingType ?? '') ?? 'PLANE_PRINT';
  const plan = getCommonInkLayers({ ...request, printType }, job);
  // Only flat prints in spot colour bring their own pictures for each layer; raised ones share the
  // pictures of the element.
  const isSpot = !isRaisedKind(printType) && plan.inkMode === SPOT_COLOR_MODE;
  const { mode, dpiAndPassNum, whiteEdgeReduction } = job.settings;
  const resolution = mode === 'ROLL_MATERIAL' ? ROLL_RESOLUTION : dpiAndPassNum;
  const interval = colourIntervalOf(sliceHeightOf(resolution, printType));
  const shrink = whiteShrinkOf(plan, request.whiteEdgeReduction, whiteEdgeReduction);

  const layers = slicedLayersOf(plan).map((layer): SlicedLayer => {
    if (!isSpot) return layer;
    // When the printer offers no ink for the layer, the default keeps the planned one. A repeat of
    // 0 becomes 1 below, so that each spot layer still gets a slice.
    const [inkType = layer.inkType] = printableInks([layer.inkType], job.printer.sku);
    return { ...layer, inkType, repeatNum: layer.repeatNum || 1 };
  });
  // The kind of white matters on this model only, and the element's choice goes before that of the
  // job and the printer. It replaces 'W' in the descriptions alone; `layers` keeps 'W', which
  // later steps compare against.
  const white = job.printer.sku === UvSku.DOUBLE_UV ? (whiteKindOf(request, job) ?? 'W') : 'W';
  // Names count through all layers. A white layer of 3 slices with colour and an interval of 2
  // gives W, W, C, W, C, hence 0.png to 4.png, and the next layer starts at 5.png.
  const layerDesItems = layers
    .flatMap((layer) => inksOfSlices(layer, interval))
    .map(
      (ink, at): LayerDescription => ({
        inkMode: ink === 'W' ? white : ink,
        repeat: 1,
        imgName: `${at}.png`,
      }),
    );
  const look = { isRaised: isRaisedKind(printType), interval, shrinkPx: toPixels(shrink, mmToPx) };
  const sliceParam: SliceParam = {
    input_dir: request.inputDir,
    output_dir: request.outputDir,
    dpi: roundMm(mmToPx * MM_PER_INCH),
    chamfer_mode: layerDesItems.length === 1 ? 'none' : chamferModeOf(request),
    chamfer_radius: chamferRadiusOf(request, mmToPx),
    png_compression_level: 0,
    layer_parameters: layers.map((layer, at) => {
      // The index fits the planned layers because `slicedLayersOf` drops a layer only above a
      // white one with colour, which flat prints never have.
      const images = isSpot ? ownImages(request, at) : imagesOf(request, layer, look.isRaised);
      return layerParameter(request, layer, { ...look, images });
    }),
  };
  return { sliceParam, layerDesItems };
}

/**
 * A negative or non-finite shrink falls back to the default, whereas 0 is kept and leaves the
 * shrink out of the order. 0.1 mm at 20 pixels per mm gives 2.
 */
const toPixels = (mm: number, mmToPx: number) =>
  Math.round((Number.isFinite(mm) && mm >= 0 ? mm : DEFAULT_WHITE_SHRINK) * mmToPx);

/**
 * Stops the export, as a layer without its own picture would otherwise be ordered with no image.
 */
function ownImages({ customLayeredImgs }: SliceRequest, at: number): LayerImages {
  const images = customLayeredImgs?.[at];
  if (!images) throw new Error(`customLayeredImgs[${at}] missing`);
  return images;
}

/**
 * Evenly covering layers of a raised print take the white base as their depth picture, because the
 * element's heights are meant for the relief layers.
 */
function imagesOf(request: SliceRequest, { isRelief }: SlicedLayer, isRaised: boolean): LayerImages {
  const { sourceImg: img, depthImg, reliefWhiteBaseImg = '' } = request;
  return { img, mask: isRaised && !isRelief ? reliefWhiteBaseImg : depthImg };
}

interface LayerLook {
  images: LayerImages;
  isRaised: boolean;
  interval: number;
  shrinkPx: number;
}

/**
 * `slice_count` leaves out the slices of colour, which follow from `periodic_color_interval`. The
 * noise radius is held between 2 and 64 pixels: at 20 pixels per mm, 0.68 mm gives 14.
 */
function layerParameter(
  { smoothness, inverted, depthNormalize, mmToPx }: SliceRequest,
  { inkType, repeatNum, isRelief, hasColour }: SlicedLayer,
  { images, isRaised, interval, shrinkPx }: LayerLook,
): object {
  // Each ink other than 'C' is ordered as 'white', 'V' included.
  const evenColour = inkType === 'C' ? 'global_color' : 'white';
  return {
    image_name: images.img,
    depth_name: images.mask,
    mask_name: '',
    slice_mode: isRelief ? 'relief' : 'planar',
    slice_count: repeatNum,
    color_mode: hasColour ? 'periodic_color' : evenColour,
    ...(hasColour && {
      periodic_color_interval: interval,
      periodic_color_mask_mode: 'band',
      periodic_color_defer_block_first_layer: true,
      edge_feather_width_px: Math.round(2 * mmToPx),
      edge_feather_mode: 'sample',
      edge_feather_curve: 'gaussian',
    }),
    ...(isRelief && { smoother: smoothness, invert_color: inverted }),
    depth_normalize: depthNormalize,
    enable_dynamic_mask: false,
    dynamic_mask_min_area: Math.round(5 * mmToPx),
    white_ink_min_color_alpha: 15,
    ...(whiteInks.includes(inkType) && shrinkPx > 0 && { white_shrink_radius_px: shrinkPx }),
    // Blurs the steps between slices.
    ...(isRaised && {
      anti_step_mode: 'dither',
      depth_residual_strength: 1,
      anti_step_thin_hi_px: Math.round(0.5 * mmToPx),
      anti_step_thin_lo_px: 0,
      anti_step_thin_relief_layers: 2,
      anti_step_noise_block_px: 1,
      anti_step_noise_slope_radius_px: Math.min(Math.max(Math.round(0.68 * mmToPx), 2), 64),
    }),
  };
}
