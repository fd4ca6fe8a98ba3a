/** What the application runs on. Code asks here, never the toolkit, what the platform is. */
export interface DevicePort {
  os(): { name: 'android' | 'ios' | 'web'; version: string | null; apiLevel: number | null };
  hardware(): {
    brand: string | null;
    manufacturer: string | null;
    modelName: string | null;
    deviceName: string | null;
    totalMemoryBytes: number | null;
  };
  /** False on an emulator; null where the phone does not tell. */
  isPhysical(): boolean | null;
  /** Fixed when the application was built: "development" only where the build says so, else "production". */
  environmentName(): 'development' | 'production';
  build(): {
    applicationName: string | null;
    applicationId: string | null;
    version: string | null;
    /** Android's version code, as text. */
    nativeBuildVersion: string | null;
  };
  update(): {
    isEnabled: boolean;
    updateId: string | null;
    channel: string | null;
    runtimeVersion: string | null;
    requestHeaders: Record<string, string>;
  };
  /** Build extras of the application configuration, in the order in which they are to be asked. */
  configurationExtras(): Record<string, unknown>[];
  /** Public build settings of the environment, by their full names. */
  environment(): Record<string, string | undefined>;
  /** Preferred languages, most wanted first, e.g. "ro". */
  languages(): string[];
}
