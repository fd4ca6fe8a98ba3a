export interface LoadedModel {
  /** Answers the model's outputs at once, on the caller's own turn. */
  run(input: ArrayLike<number>): ArrayLike<number>[];
}

export interface ModelRunner {
  /** A file of the application's model assets; rejects when it is missing or no model. */
  load(fileName: string): Promise<LoadedModel>;
}

export interface ModelRunnerPort {
  /** Null where nothing can run a model. */
  runner(): ModelRunner | null;
  /** What a JSON file of the model assets holds; null when the application was built without it. */
  readAsset(fileName: string): unknown;
}
