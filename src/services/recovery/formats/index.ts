export { demand, importHash, importInteger, importObject, importText, utf8Bytes } from '@/utils/importValues';
export * from './pack';
export { validateRecoveryPack } from './packValidation';
export { privateFields, validateRecoveryReviewEvidence } from './payloadValidation';
export * from './restoreManifest';
export * from './restorePack';
export * from './restoreScope';
export * from './restoreShapes';
export * from './values';
