/*
 * Passes shared text and files to the phone's service, fetching the link per call.
 */
import type { SharePort } from '../share/share.types';
import type { PhoneLink } from './phoneLink';

export const simulatedShare = (link: () => PhoneLink): SharePort => ({
  shareText: (content) => link().services.share.shareText(content),
  shareFile: (content) => link().services.share.shareFile(content),
});
