export * from './checkInCommand';
export * from './checkoutPayload';
export * from './integrityProof';
export * from './nativePayload';
export * from './sampleRejectVerdict';
