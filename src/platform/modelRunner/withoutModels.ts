import type { ModelRunnerPort } from './modelRunner.types';

/** No trained model exists. A runner weighs megabytes, so it comes into the build with the first one. */
export const withoutModels: ModelRunnerPort = { runner: () => null, readAsset: () => null };
