import { requireOptionalNativeModule } from 'expo';
import type { DocumentPdfModule, DocumentPdfPort } from './documentPdf.types';

export type * from './documentPdf.types';

export const documentPdf: DocumentPdfPort = {
  module: () => requireOptionalNativeModule<DocumentPdfModule>('DocumentPdf'),
};
