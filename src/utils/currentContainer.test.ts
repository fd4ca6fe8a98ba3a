/*
 * Checks that addresses in an earlier container move to the present folders. A null in the table
 * means that the address comes back unchanged, as with `..` in the path or another folder.
 */
import { inCurrentContainer } from './currentContainer';

/**
 * The pattern demands 36 hexadecimal digits or hyphens here.
 */
const EARLIER = `file:///private/var/mobile/Containers/Data/Application/${'A'.repeat(36)}`;

test.each([
  ['/Documents/mobile-agent-media-v1/ab.encrypted', 'file:///documents/mobile-agent-media-v1/ab.encrypted'],
  ['/Library/Caches/Audio/recording-1.m4a', 'file:///caches/Audio/recording-1.m4a'],
  ['/Documents/mobile-agent-media-v1/../ab.encrypted', null],
  ['/tmp/one.jpg', null],
])('"%s" of an earlier container lies at %s', (path, present) => {
  const found = inCurrentContainer(EARLIER + path, 'file:///documents/', 'file:///caches/');
  expect(found).toBe(present ?? EARLIER + path);
});
