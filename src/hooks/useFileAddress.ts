import { useEffect, useState } from 'react';
import { addressOfSealedFile } from '@/platform/sealedFiles';

/**
 * What an image or a player is given for a file of the phone; any other address stands for itself.
 * Undefined until it is known, and for a file that cannot be read.
 */
export function useFileAddress(uri: string | null | undefined): string | undefined {
  const [opened, setOpened] = useState<{ uri: string; address: string } | null>(null);
  const file = uri?.startsWith('file:') ? uri : null;

  useEffect(() => {
    if (!file) return;
    let isWanted = true;
    const opening = addressOfSealedFile(file).catch(() => null);
    void opening.then((found) => {
      if (found && isWanted) setOpened({ uri: file, address: found.address });
    });
    return () => {
      isWanted = false;
      setOpened(null);
      void opening.then((found) => found?.release());
    };
  }, [file]);

  if (!file) return uri ?? undefined;
  return opened?.uri === file ? opened.address : undefined;
}
