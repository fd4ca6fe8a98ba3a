/** The phone's share sheet. Both reject when it cannot open; what the worker does in it is not told. */
export interface SharePort {
  /** Android refuses a text near 1 MB: share a long one as a file. */
  shareText(content: { title: string; message: string }): Promise<void>;
  shareFile(content: { title: string; uri: string; mimeType: string }): Promise<void>;
}
