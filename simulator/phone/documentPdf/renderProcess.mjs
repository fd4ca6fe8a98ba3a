// Holds one PDF and draws its pages. A process of its own: pdf.js is an ES module, which Jest cannot load, and a heavy
// page must not hold up the phone.
import { fileURLToPath } from 'node:url';
import { createCanvas } from '@napi-rs/canvas';
import { getDocument } from 'pdfjs-dist/legacy/build/pdf.mjs';

const MAX_PIXELS = 3_000_000;
const folderOf = (name) => `${fileURLToPath(new URL(name, import.meta.resolve('pdfjs-dist/package.json')))}/`;

let pdf;

async function open({ bytes }) {
  pdf = await getDocument({
    data: new Uint8Array(bytes),
    standardFontDataUrl: folderOf('standard_fonts'),
    cMapUrl: folderOf('cmaps'),
    wasmUrl: folderOf('wasm'),
    isEvalSupported: false,
    verbosity: 0,
  }).promise;
  return { pageCount: pdf.numPages };
}

async function render({ index, width: wanted }) {
  const page = await pdf.getPage(index + 1);
  const size = page.getViewport({ scale: 1 });
  const tallness = size.height / size.width;
  const width = Math.max(1, Math.min(wanted, Math.floor(Math.sqrt(MAX_PIXELS / tallness))));
  const height = Math.max(1, Math.floor(width * tallness));
  const canvas = createCanvas(width, height);
  await page.render({ canvas, viewport: page.getViewport({ scale: width / size.width }) }).promise;
  return { width, height, png: canvas.toBuffer('image/png') };
}

process.on('message', (request) => {
  ('bytes' in request ? open : render)(request).then(
    (value) => process.send({ value }),
    (error) => process.send({ error: String(error) }),
  );
});
process.on('disconnect', () => process.exit());
