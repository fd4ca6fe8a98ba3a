import { files } from '#platform/files';

const IN_A_CONTAINER =
  /^file:\/\/(?:\/private)?\/var\/mobile\/Containers\/Data\/Application\/[0-9a-f-]{36}\/(Documents|Library\/Caches)\/((?:[\w-][\w.-]*\/)*[\w-][\w.-]*)$/i;

/** An iPhone moves the application's files at an update, while the stored addresses stay. */
export function inCurrentContainer(
  uri: string,
  documents = files.documentsDirectory(),
  caches = files.cacheDirectory(),
): string {
  const [, folder, path] = IN_A_CONTAINER.exec(uri) ?? [];
  if (!folder || !path) return uri;
  const present = folder.toLowerCase() === 'documents' ? documents : caches;
  return present ? present + path : uri;
}
