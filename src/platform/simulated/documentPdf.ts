/*
 * Offers the phone's PDF service as a module, or null while the phone's state says that it has
 * none.
 */
import type { DocumentPdfPort } from '../documentPdf/documentPdf.types';
import type { PhoneLink } from './phoneLink';

export const simulatedDocumentPdf = (link: () => PhoneLink): DocumentPdfPort => ({
  module() {
    if (!link().state.hasPdfModule) return null;
    // Looked up at each call, so a module held for long still uses the present link.
    const service = () => link().services.documentPdf;
    return {
      open: (...expected) => service().open(...expected),
      render: (sessionId, page, width) => service().render(sessionId, page, width),
      close: (sessionId) => service().close(sessionId),
    };
  },
});
