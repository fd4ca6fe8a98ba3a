import { crypto } from '#platform/crypto';

export function consentDisclosureDescriptor(version: string): string {
  return `kestrane:tracking-consent-disclosure:v${version}`;
}

/** Tells the server which disclosure the worker's choice refers to. */
export async function computeConsentPolicyDocHash(version: string): Promise<string> {
  const descriptor = consentDisclosureDescriptor(version);
  try {
    return await crypto.sha256(descriptor);
  } catch {
    return descriptor;
  }
}
