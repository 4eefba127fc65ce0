import { defineStore } from 'pinia';
import { feedbackManager } from './feedback-manager';
import { feedbackUtils } from './feedback-utils';

/** Gives screens access to the album and the kinds of files. */
export const useFeedbackStore = defineStore('feedback_store_module', () => {
  const { isVideoFile, isImageFile, generateUUID, fileTypeMap, getFileName } = feedbackUtils;
  return {
    selectAppPhotoFiles: (limit?: number) => feedbackManager.selectAppPhotoFiles(limit),
    isVideoFile,
    isImageFile,
    generateUUID,
    fileTypeMap,
    getFileName,
  };
});
