export interface OpenedPdf {
  sessionId: string;
  sha256: string;
  byteLength: number;
  pageCount: number;
}

export interface PdfPageImage {
  /** From 0. */
  page: number;
  /** A "file://" address. The module removes the file. */
  uri: string;
  width: number;
  height: number;
}

/** The native module "DocumentPdf", which comes with the Android build. */
export interface DocumentPdfModule {
  /** Is told what to expect and answers what it found. It needs the file no longer once it has answered. */
  open(uri: string, sha256: string, byteLength: number, pageCount: number): Promise<OpenedPdf>;
  /** At that width, 256 to 1440; narrower where the page would have more than 3,000,000 pixels. */
  render(sessionId: string, page: number, width: number): Promise<PdfPageImage>;
  close(sessionId: string): Promise<void>;
}

export interface DocumentPdfPort {
  /** Null in a build without it. */
  module(): DocumentPdfModule | null;
}
