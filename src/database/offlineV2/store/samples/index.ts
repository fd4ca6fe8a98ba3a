export * from './nativeProof';
export * from './reads';
export type { LocationActivitySampleRow, SampleMockState } from './sampleRow';
export { buildDeterministicSampleKey, type LocationActivitySampleInput } from './sanitizeSample';
export * from './writes';
