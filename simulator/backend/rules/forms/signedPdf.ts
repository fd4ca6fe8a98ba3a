/*
 * Renders a signed form as a PDF: heading, answers, notes, drawn signature and confirmation
 * details, placed after the source pages if there are any. renderSignedPdf prepares document and
 * font, then writes from top to bottom through writerOn, whose functions share one current page
 * and height. The order of the calls is therefore the order on paper.
 */
import { readFileSync } from 'node:fs';
import type { PDFDocument, PDFFont } from 'pdf-lib';
import type { SignedIntent } from './intents';
import { pdfLib } from './sourcePdf';

const A4: [number, number] = [595, 842];
const MARGIN = 56;
/**
 * 595 less two margins of 56 leaves 483 points for a line.
 */
const TEXT_WIDTH = A4[0] - 2 * MARGIN;
/**
 * The height is in the units of the drawing; scaled by 0.4 it takes 104 points on the page.
 */
const SIGNATURE = { height: 260, scale: 0.4 };

const WORDS = {
  ro: { title: 'Confirmare', by: 'Semnat de', at: 'Confirmat la', receipt: 'Numărul confirmării', yes: 'Da', no: 'Nu' },
  en: {
    title: 'Confirmation',
    by: 'Signed by',
    at: 'Confirmed on',
    receipt: 'Confirmation number',
    yes: 'Yes',
    no: 'No',
  },
};

export type Locale = keyof typeof WORDS;

/** Writes downwards from a new page, and takes another whenever one is full. */
function writerOn(pdf: PDFDocument, font: PDFFont) {
  const { rgb, breakTextIntoLines, LineCapStyle } = pdfLib();
  let page = pdf.addPage(A4);
  let y = A4[1] - MARGIN;
  // Makes room before anything is drawn, so y is afterwards the lower edge of the reserved space.
  // A new page starts at 842 - 56 = 786, and anything that would reach below 56 moves there whole.
  const descend = (height: number) => {
    if (y - height < MARGIN) [page, y] = [pdf.addPage(A4), A4[1] - MARGIN];
    y -= height;
  };
  const write = (text: string, size: number, grey = 0.07) => {
    for (const line of breakTextIntoLines(text, [' '], TEXT_WIDTH, (part) => font.widthOfTextAtSize(part, size))) {
      descend(size * 1.45);
      page.drawText(line, { x: MARGIN, y, size, font, color: rgb(grey, grey, grey) });
    }
  };
  return {
    write,
    row(label: string, value: string) {
      descend(8);
      write(label, 9, 0.4);
      write(value, 11);
    },
    sign(svg: string) {
      const { height, scale } = SIGNATURE;
      descend(height * scale + 12);
      const pen = { borderColor: rgb(0.07, 0.09, 0.15), borderWidth: 5, borderLineCap: LineCapStyle.Round };
      // Picks up only paths made of M and L commands with plain numbers and spaces; a path with
      // curves, commas or minus signs is skipped. The space before the d keeps attributes that
      // merely end in d from matching.
      for (const [, path] of svg.matchAll(/ d="(M[ML\d. ]+)"/g)) {
        // SVG paths run downwards from their anchor, so the anchor is the top of the reserved
        // space and not y.
        page.drawSvgPath(path!, { x: MARGIN, y: y + height * scale, scale, ...pen });
      }
    },
  };
}

/** The pages of the source, where there is one, and behind them the form with its signature. */
export async function renderSignedPdf(intent: SignedIntent, signer: string, source: Uint8Array | null, locale: Locale) {
  const { PDFDocument: Pdf } = pdfLib();
  const pdf = source ? await Pdf.load(new Uint8Array(source)) : await Pdf.create();
  // Has to come before embedFont, which cannot embed a custom font file without a registered
  // fontkit.
  pdf.registerFontkit(require('@pdf-lib/fontkit'));
  // Whole, and without its alternative forms: a subset loses letters, and those forms get wrong widths.
  const inter = readFileSync(require.resolve('@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf'));
  const font = await pdf.embedFont(new Uint8Array(inter), { features: { calt: false } });

  const { preview, data, notes, formNumber, signature } = intent;
  const words = WORDS[locale];
  const { write, row, sign } = writerOn(pdf, font);
  write(preview.name, 18);
  write(`${words.title} · ${formNumber}`, 11, 0.4);
  if (preview.description) write(preview.description, 11);
  for (const { id, label } of preview.fields) {
    // Only a missing answer becomes a dash; false, 0 and an empty text are kept as answers.
    const value = data[id] ?? '—';
    row(label, typeof value === 'boolean' ? words[value ? 'yes' : 'no'] : String(value));
  }
  if (notes) row('', notes);
  row(words.by, signer);
  sign(signature.signatureData);
  const moment = new Date(signature.signedAt);
  // The zone is named so that the printed time does not depend on that of the machine running
  // this.
  row(words.at, moment.toLocaleString(locale === 'ro' ? 'ro-RO' : 'en-GB', { timeZone: 'Europe/Bucharest' }));
  row(words.receipt, signature.receiptId);
  row('SHA-256', intent.frozenContentHash);
  return { bytes: await pdf.save(), pageCount: pdf.getPageCount() };
}
