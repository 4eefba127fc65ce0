/*
 * Declares the props of the preview as an object for Vue, on top of those that popups share. Vue
 * sets an absent `Boolean` prop to false, so the ones that are on by default say so explicitly.
 */
import type { PropType } from 'vue';
import type { Interceptor } from '../../foundation/interceptor';
import { numericProp } from '../../foundation/units';
import { popupSharedProps } from '../../layers/popup/popup-props';
import type { MediaFile } from '../media-file/media-file';

/**
 * `teleport` must come after the spread to replace the shared default. Vue fills in a default only
 * for undefined, so `files` can still arrive as null.
 */
export const previewProps = {
  ...popupSharedProps,
  teleport: { type: popupSharedProps.teleport, default: 'body' },
  files: { type: Array as PropType<MediaFile[] | null>, default: () => [] },
  startPosition: { type: Number, default: 0 },
  loop: Boolean,
  vertical: Boolean,
  /** In milliseconds. */
  swipeDuration: { type: numericProp, default: 300 },
  showIndicators: Boolean,
  showIndex: { type: Boolean, default: true },
  /** Shows the scale while the picture is being zoomed. */
  showScale: Boolean,
  maxZoom: { type: Number, default: 4 },
  minZoom: { type: Number, default: 1 },
  doubleScale: { type: Boolean, default: true },
  closeOnClickImage: { type: Boolean, default: true },
  closeOnClickOverlay: { type: Boolean, default: true },
  closeOnPopstate: { type: Boolean, default: true },
  closeable: Boolean,
  deleteable: Boolean,
  reupload: Boolean,
  beforeReupload: Function as PropType<Interceptor>,
  showBottomIndicators: Boolean,
  bottomIndicatorColor: { type: String, default: 'white' },
  className: null as unknown as PropType<unknown>,
} as const;
