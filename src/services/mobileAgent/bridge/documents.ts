export { failureCode as documentErrorCode } from '@/services/foundation/callFailure';
export {
  getOfflineWorkerDocumentSignIntent,
  getOfflineWorkerSignedDocument,
  openWorkerDocumentPdf,
} from '../documents/cachedDocuments';
export {
  getSavedWorkerDocumentConfirmation,
  retrySavedWorkerDocumentConfirmation,
  saveWorkerDocumentConfirmation,
} from '../documents/confirmation';
export { openSavedSignedPdf } from '../documents/exportPort';
export {
  getWorkerSignedDocument,
  listMobileAgentRelease1WorkerDocumentSignIntents,
  listWorkerSignedDocuments,
} from '../documents/lists';
export {
  allPdfPagesDisplayed,
  openWorkerPdfReader,
  removeLeftPdfInput,
  type WorkerPdfPageImage,
  type WorkerPdfReaderSession,
} from '../documents/pdfReader';
export { saveWorkerSignedDocumentPdf } from '../documents/signedPdfCopy';
export { createDocumentOperationId } from '../documents/signRequest';
export type * from '../documents/types';
