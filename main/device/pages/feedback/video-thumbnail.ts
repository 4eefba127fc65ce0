/*
 * Draws a picture from a video by loading it into a video element that is never attached to the
 * page. The events lead the way: the metadata give the canvas its size and start a seek to 0, and
 * the end of the seek starts the drawing. If no frame is ready then, the video is played briefly,
 * and after that a delayed last try follows. Whatever the outcome, the handlers and the object URL
 * are released at the end.
 */
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[Uploader]');

const HALF_AN_HOUR = 1_800_000;
const SECOND_TRY = 100;
const QUALITY = 0.8;
/** The `readyState` from which a video element has a picture to draw. */
const HAS_FRAME = 2;

const reasonOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** The first frame of a video as a data URL of a JPEG picture. */
export function captureVideoThumbnail(file: Blob, timeoutMs = HALF_AN_HOUR): Promise<string> {
  const video = document.createElement('video');
  const canvas = document.createElement('canvas');
  const context = canvas.getContext('2d');
  // Checked before the object URL is created, so there is nothing to release on this way out.
  if (!context) return Promise.reject(new Error('Canvas context not available'));
  const source = URL.createObjectURL(file);

  const draw = () => {
    context.drawImage(video, 0, 0, canvas.width, canvas.height);
    return canvas.toDataURL('image/jpeg', QUALITY);
  };

  /** In Safari there is no frame to draw before the video has played. */
  async function playOnce(): Promise<void> {
    try {
      await video.play();
      video.pause();
    } catch (error) {
      // Only logged, because the caller looks at readyState again and still has the delayed try.
      logger.warn('[Uploader] Safari play/pause hack failed:', reasonOf(error));
    }
  }

  return new Promise<string>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('Video thumbnail generation timeout')), timeoutMs);
    // Several ways can lead here, such as the timeout and a late drawing. A promise keeps its
    // first outcome, so later calls change nothing.
    const settle = (outcome: () => void) => {
      clearTimeout(timer);
      outcome();
    };
    const fail = (prefix: string, error: unknown) =>
      settle(() => reject(new Error(`${prefix}${reasonOf(error)}`)));

    video.onloadedmetadata = () => {
      // Must come before the drawing, since a new size clears the canvas.
      canvas.width = video.videoWidth;
      canvas.height = video.videoHeight;
      video.currentTime = 0;
    };
    video.onseeked = async () => {
      try {
        if (video.readyState < HAS_FRAME) await playOnce();
        if (video.readyState >= HAS_FRAME) {
          const picture = draw();
          settle(() => resolve(picture));
          return;
        }
      } catch (error) {
        fail('Video processing failed: ', error);
        return;
      }
      // This try draws without asking for readyState again, so the promise settles even if the
      // element never reports a frame.
      setTimeout(() => {
        try {
          const picture = draw();
          settle(() => resolve(picture));
        } catch (error) {
          fail('Failed to capture video frame: ', error);
        }
      }, SECOND_TRY);
    };
    video.onerror = () => settle(() => reject(new Error('Failed to load video')));

    video.preload = 'metadata';
    // Browsers generally let a muted video play without a tap of the user, which playOnce depends
    // on.
    video.muted = true;
    video.playsInline = true;
    video.setAttribute('webkit-playsinline', 'true');
    // Set last, when all handlers are in place, because it starts the loading.
    video.src = source;
  }).finally(() => {
    // Detached first, so that a late event cannot begin another drawing on a released video.
    video.onseeked = video.onloadedmetadata = video.onerror = null;
    video.removeAttribute('src');
    URL.revokeObjectURL(source);
  });
}
