/*
 * Lays out photos as a killed application may leave them, one named by a draft, one by a row and
 * one by nobody, adds a fresh capture, and checks which of them `letGoOfStrays` removes.
 */
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { CAPTURES, keepCapture, letGoOfStrays } from './captures';

test('of what a kill has left, only that goes which no form and no row names', async () => {
  const folder = files.documentsDirectory() + CAPTURES;
  const inCache = `${files.cacheDirectory()}new.jpeg`;
  await files.makeDirectory(folder);
  await files.makeDirectory(files.cacheDirectory()!);
  for (const name of ['form', 'row', 'nobody']) await files.writeText(`${folder}${name}.jpeg`, name);
  await files.writeText(inCache, 'new');
  await keyValue.setItem(
    '@entered_draft_v1:c:w:photos:zid',
    JSON.stringify({ value: [{ uri: `${folder}form.jpeg` }] }),
  );
  expect(await keepCapture(inCache)).toBe(`${folder}new.jpeg`);
  const left = async () => (await files.list(folder)).sort();

  // While the rows cannot be read nothing may go, so all four files stay, 'nobody.jpeg' included.
  await expect(letGoOfStrays(() => Promise.reject(new Error('unreadable')))).rejects.toThrow('unreadable');
  expect(await left()).toHaveLength(4);
  // The folder differs from the present one: a file is recognised by its name alone.
  await letGoOfStrays(async () => ['file:///earlier/place/row.jpeg']);
  expect(await left()).toEqual(['form.jpeg', 'new.jpeg', 'row.jpeg']);
});
