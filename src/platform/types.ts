export type StopListening = () => void;

/** A file handed to a shell to be saved where the user wants it. */
export interface FileExportPayload {
  fileName: string;
  mimeType: string;
  base64: string;
  attachment?: true;
}

export interface FileExportResult {
  status: 'saved' | 'cancelled';
  fileName?: string;
}
