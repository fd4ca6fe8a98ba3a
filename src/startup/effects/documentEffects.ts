import { removeLeftPdfInput } from '@/services/mobileAgent/bridge';
import type { StartupEffect } from './runner';

export const removePlainPdf: StartupEffect = {
  name: 'document_pdf_cleanup',
  start() {
    // The next start tries again, and so does the next PDF that is opened.
    removeLeftPdfInput().catch(() => undefined);
    return undefined;
  },
};
