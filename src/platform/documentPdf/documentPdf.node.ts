import { phoneLink } from '../node/phoneLink';
import { simulatedDocumentPdf } from '../simulated/documentPdf';

export type * from './documentPdf.types';

export const documentPdf = simulatedDocumentPdf(phoneLink);
