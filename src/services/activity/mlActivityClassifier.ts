/*
 * Loads an activity model through the platform's model runner and uses it to name the activity in
 * a window of sensor readings. The constructor reads labels and metadata from an asset and falls
 * back to built-in values; initialize loads the model itself, and until that succeeds classify
 * answers null. Scores are matched to labels by position, so the label list must have the order
 * and length of the model's output. Overlapping initialize calls share one load, and dispose makes
 * a load still under way count for nothing.
 */
import { type LoadedModel, type ModelRunnerPort, modelRunner } from '#platform/modelRunner';
import { ACTIVITY_LABEL_SET_VERSION } from '@/utils/activityVocabulary';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { type ActivityType, isActivityType } from './activityTypes';

/** A window holds so many steps, oldest first: each the accelerometer's x, y, z and then the gyroscope's. */
export const WINDOW_STEPS = 128;
export const WINDOW_CHANNELS = 6;

export type ActivityModelMetadata = ReturnType<typeof loadMetadata>;

export interface ActivityModelResult {
  activity: ActivityType;
  /** Whole percent, as are the probabilities. */
  confidence: number;
  allProbabilities: Record<ActivityType, number>;
  inferenceTimeMs: number;
}

const MODEL_FILE = 'activity_classifier.tflite';
const LABEL_FILE = 'activity_labels.json';

/** In the order of the model's output. */
const BUILT_IN_LABELS: ActivityType[] = [
  'stationary',
  'walking',
  'running',
  'climbing',
  'lifting',
  'shoveling',
  'hammering',
  'carrying',
  'bending',
  'reaching_up',
  'operating_machine',
  'unknown',
];
/**
 * Laid beneath the model's own results, so that activities it does not know read 0 and the record
 * is complete.
 */
const NO_PROBABILITIES: Record<ActivityType, number> = {
  stationary: 0,
  walking: 0,
  climbing: 0,
  stairs_up: 0,
  stairs_down: 0,
  lifting: 0,
  shoveling: 0,
  hammering: 0,
  carrying: 0,
  bending: 0,
  reaching_up: 0,
  operating_machine: 0,
  running: 0,
  cycling: 0,
  standing_work: 0,
  vehicle: 0,
  unknown: 0,
};

function loadLabelsFromMetadata({ labels }: PlainRecord): ActivityType[] {
  // Names that are not known activities are dropped, which shortens the list. If it then no longer
  // has as many entries as the model has scores, classify answers null.
  const known = Array.isArray(labels) ? labels.map((label) => String(label).trim()).filter(isActivityType) : [];
  return known.length > 0 ? known : BUILT_IN_LABELS;
}

/**
 * A missing or blank entry gets its default. metadataVersion is taken from the file's plain
 * version entry.
 */
function loadMetadata(file: PlainRecord) {
  return {
    candidateModelId: trimmedOrNull(file.candidateModelId) ?? 'zovurududo_shadow_candidate_a',
    candidateModelVersion: trimmedOrNull(file.candidateModelVersion) ?? 'zovurududo-shadow-v1',
    modelFamily: trimmedOrNull(file.modelFamily) ?? 'zovurududo',
    datasetVersion: trimmedOrNull(file.datasetVersion) ?? 'dataset_untracked',
    labelMapVersion: trimmedOrNull(file.labelMapVersion) ?? ACTIVITY_LABEL_SET_VERSION,
    metadataVersion: trimmedOrNull(file.version) ?? '1.1.0',
  };
}

/**
 * Each score is rounded by itself, so the percentages need not add up to 100: three scores of one
 * third give 33 each, 99 together.
 */
const toPercent = (score: number) => Math.round(score * 100);

/** Names an activity with a trained model, in a build that has one. */
export class MLActivityClassifier {
  private model: LoadedModel | null = null;
  private loading: Promise<boolean> | null = null;
  private failure: string | null = null;
  private readonly labels: ActivityType[];
  private readonly metadata: ActivityModelMetadata;

  constructor(private readonly port: ModelRunnerPort = modelRunner) {
    const read = attempt(() => port.readAsset(LABEL_FILE));
    // An asset that cannot be read or is not a record is treated as empty, which leads to the
    // built-in labels and default metadata.
    const file = isRecord(read) ? read : {};
    this.labels = loadLabelsFromMetadata(file);
    this.metadata = loadMetadata(file);
  }

  get isReady(): boolean {
    return this.model !== null;
  }

  get isLoading(): boolean {
    return this.loading !== null;
  }

  get loadError(): string | null {
    return this.failure;
  }

  getMetadata(): ActivityModelMetadata {
    return { ...this.metadata };
  }

  /** Whether the model is ready. Never rejects. */
  async initialize(): Promise<boolean> {
    if (this.model) return true;
    if (this.loading) return this.loading;
    const finish = (model: LoadedModel | null, failure: string | null) => {
      // Disposed of meanwhile.
      if (this.loading !== loading) return false;
      // A failed load also clears loading, so a later initialize tries again instead of returning
      // the old promise.
      [this.model, this.failure, this.loading] = [model, failure, null];
      return model !== null;
    };
    // load is async, so a missing runner arrives as a rejection and ends up in loadError. The
    // callbacks run after loading has been assigned, which is why finish can compare against it.
    const loading: Promise<boolean> = this.load().then(
      (model) => finish(model, null),
      (error) => finish(null, errorText(error)),
    );
    [this.failure, this.loading] = [null, loading];
    return loading;
  }

  /** Null without a model, and for a window or an answer that does not fit it. */
  classify(window: Float32Array | readonly number[]): ActivityModelResult | null {
    const { model, labels } = this;
    // The window must hold exactly 128 × 6 = 768 values; a single NaN or infinite reading is
    // enough for null.
    if (!model || window.length !== WINDOW_STEPS * WINDOW_CHANNELS || !window.every(Number.isFinite)) return null;
    const startedAt = phoneTime.monotonic();
    const scores = attempt(() => Array.from(model.run(window)[0]!));
    const inferenceTimeMs = phoneTime.monotonic() - startedAt;
    // This also catches a run that threw, since scores then has no length to compare.
    if (scores?.length !== labels.length || !scores.every(Number.isFinite)) return null;
    // On a tie indexOf finds the first of the highest scores, so the earlier label wins.
    const best = Math.max(...scores);
    const probabilities = Object.fromEntries(labels.map((label, place) => [label, toPercent(scores[place]!)]));
    return {
      activity: labels[scores.indexOf(best)]!,
      confidence: toPercent(best),
      allProbabilities: { ...NO_PROBABILITIES, ...probabilities },
      inferenceTimeMs,
    };
  }

  dispose(): void {
    // Clearing loading is what makes finish discard a model that arrives later; the waiting
    // initialize then resolves to false.
    [this.model, this.failure, this.loading] = [null, null, null];
  }

  private async load(): Promise<LoadedModel> {
    const runner = this.port.runner();
    if (!runner) throw new Error('The model runner is unavailable in this build');
    return runner.load(MODEL_FILE);
  }
}

export const mlActivityClassifier = new MLActivityClassifier();
