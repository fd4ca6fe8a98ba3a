import { useCallback, useEffect, useState } from 'react';
import { screenReader } from '#platform/screenReader';
import { useLatest } from '@/hooks/useLatest';
import {
  allPdfPagesDisplayed,
  openWorkerDocumentPdf,
  openWorkerPdfReader,
  type WorkerDocument,
  type WorkerPdfContent,
  type WorkerPdfPageImage,
  type WorkerPdfReaderSession,
} from '@/services/mobileAgent/bridge';
import { createChain } from '@/utils/async';
import { demand } from '@/utils/importValues';
import { documentPdfReaderError } from '../failureWording';

export interface PdfReaderInputs {
  document: WorkerDocument;
  /** The PDF then has to come from the phone. */
  offline?: boolean;
  /** Hears the PDF while all its pages have been seen, and nothing as soon as that no longer holds. */
  onReviewed?: (content?: WorkerPdfContent) => void;
}

interface Reading {
  session?: WorkerPdfReaderSession;
  page: number;
  zoom: 1 | 2;
  image?: WorkerPdfPageImage;
  /** The pages whose image has appeared on the screen. */
  displayed: readonly number[];
  isLoading: boolean;
  error?: string;
  hasVerifiedCopy: boolean;
}

/** The phone opens one document at a time, and finishes also what nobody waits for any more. */
const openInTurn = createChain();

const OPENING: Reading = { page: 0, zoom: 1, displayed: [], isLoading: true, hasVerifiedCopy: false };
const PREPARING = { image: undefined, isLoading: true, error: undefined };

const failed = (error: unknown) => ({ image: undefined, isLoading: false, error: documentPdfReaderError(error) });

/** Null until the phone has answered. One that cannot answer counts as having it on. */
function useScreenReaderIsOn(): boolean | null {
  const [isOn, setOn] = useState<boolean | null>(null);
  useEffect(() => {
    void screenReader
      .isOn()
      .catch(() => true)
      .then((answer) => setOn((told) => told ?? answer));
    return screenReader.subscribe(setOn);
  }, []);
  return isOn;
}

export function usePdfReader({ document, offline = false, onReviewed }: PdfReaderInputs, pixelWidth: number) {
  const content = document.content?.kind === 'pdf' ? document.content : undefined;
  const latest = useLatest({ content, onReviewed });
  const [reading, setReading] = useState(OPENING);
  const [reloads, setReloads] = useState(0);
  const [inTurn] = useState(createChain);
  const usesScreenReader = useScreenReaderIsOn();
  const change = useCallback((changes: Partial<Reading>) => setReading((held) => ({ ...held, ...changes })), []);
  const { session, page, zoom, displayed, isLoading, error } = reading;

  // biome-ignore lint/correctness/useExhaustiveDependencies: a list that is loaded again brings the same document as a new record
  useEffect(() => {
    let isWanted = true;
    let opened: WorkerPdfReaderSession | undefined;
    const close = () => void opened?.close().catch(() => undefined);
    const assertCurrent = () => demand(isWanted, 'document_pdf_cancelled');
    async function open(): Promise<void> {
      if (!isWanted) return;
      demand(content, 'document_content_unsupported');
      const { bytes } = await openWorkerDocumentPdf({ document, offline, isCurrent: () => isWanted });
      if (!isWanted) return;
      change({ hasVerifiedCopy: true });
      opened = await openWorkerPdfReader({ bytes, content, assertCurrent });
      if (isWanted) change({ session: opened });
      else close();
    }
    setReading(OPENING);
    openInTurn(open).catch((failure: unknown) => isWanted && change(failed(failure)));
    return () => {
      isWanted = false;
      close();
    };
  }, [document.signIntentId, document.frozenContentHash, content?.sha256, offline, reloads]);

  useEffect(() => {
    if (!session) return;
    let isWanted = true;
    change(PREPARING);
    inTurn(() => (isWanted ? session.render(page, pixelWidth * zoom) : undefined)).then(
      (image) => isWanted && change({ image }),
      (failure: unknown) => isWanted && change(failed(failure)),
    );
    return () => {
      isWanted = false;
    };
  }, [session, page, zoom, pixelWidth, inTurn, change]);

  // Pages are pictures: whoever depends on a screen reader has not been able to read them.
  const isReviewed =
    !isLoading && !error && usesScreenReader === false && allPdfPagesDisplayed(displayed, content?.pageCount ?? 0);
  useEffect(() => {
    if (!isReviewed) return;
    latest.current.onReviewed?.(latest.current.content);
    return () => latest.current.onReviewed?.();
  }, [isReviewed, latest]);

  const whileShown = (image: WorkerPdfPageImage, changesOf: (held: Reading) => Partial<Reading>) =>
    setReading((held) => (held.image === image ? { ...held, ...changesOf(held) } : held));

  return {
    ...reading,
    content,
    usesScreenReader,
    isReviewed,
    isBusy: isLoading || !session || Boolean(error),
    turn: (step: 1 | -1) => change({ ...PREPARING, page: page + step }),
    toggleZoom: () => change({ ...PREPARING, zoom: zoom === 1 ? 2 : 1 }),
    reopen: () => setReloads(reloads + 1),
    noteShown: (image: WorkerPdfPageImage) =>
      whileShown(image, (held) => ({ isLoading: false, displayed: [...new Set([...held.displayed, image.page])] })),
    noteUnreadable: (image: WorkerPdfPageImage) =>
      whileShown(image, () => failed(new Error('document_pdf_image_failed'))),
  };
}

export type PdfReader = ReturnType<typeof usePdfReader>;
