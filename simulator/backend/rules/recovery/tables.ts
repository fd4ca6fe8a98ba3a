import type { RestoreManifestItem, RestorePackMetadata, RestoreTransfer } from '@/services/recovery/formats';

interface OfInstall {
  companyId: string;
  workerId: string;
  installId: string;
}

declare module '../../schema' {
  interface Tables {
    /** One worker on one phone. */
    recoveryInstalls: {
      companyId: string;
      workerId: string;
      keyId: string;
      publicKeySpki: string;
      deviceId: string;
      /** The worker's attendance has moved to another phone. */
      isRetired: boolean;
    };
    recoveryChallenges: {
      workerId: string;
      requestId: string;
      keyId: string;
      publicKeySpki: string;
      message: string;
      expiresAt: number;
      grantId?: string;
    };
    recoveryGrants: { installId: string; expiresAt: number };
    recoveryWrappingKeys: { publicKeySpki: string; fingerprint: string };
    /** Under the pack's id. */
    recoveryPacks: OfInstall & { metadata: RestorePackMetadata; text: string };
    /** The newest pack of each chain. */
    recoveryStreams: { headPackId: string };
    /** Under the point's id. Never changed. */
    recoveryPoints: OfInstall & {
      requestId: string;
      revision: number;
      inventoryHash: string;
      capturedAt: number;
      verifiedAt: number;
      sourceCut: number;
      items: RestoreManifestItem[];
    };
    /** Of the installation that asks. */
    recoveryRestores: OfInstall & {
      requestId: string;
      sourcePointId: string;
      revision: number;
      status: 'requested' | 'approved' | 'rejected' | 'cancelled';
      decision: { outcome: 'approved' | 'rejected'; authorityGeneration?: number } | null;
      cancellation: { operationId: string; expectedRevision: number } | null;
      transfer?: RestoreTransfer;
    };
  }
}
