/** How activity is sensed. One shared record: its readers read it at each use, and the server's settings change it. */
export const TRACKING_CONFIG = {
  snapshotIntervalMs: 60_000,
  realTimeUpdateMs: 5000,
  collectAccelerometer: true,
  collectGyroscope: true,
  enableActivityClassification: true,
  enableAnomalyDetection: true,
  enableTaskInference: true,
  enableMLClassification: false,
  enableMLShadowMode: false,
  mlConfidenceThreshold: 40,
  sensorSamplingHz: 50,
  keepRawDataDays: 30,
};
