import { simulatedDocumentPdf } from '../simulated/documentPdf';
import { phoneLink } from '../web/phoneLink';

export type * from './documentPdf.types';

export const documentPdf = simulatedDocumentPdf(phoneLink);
