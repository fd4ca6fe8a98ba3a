/*
 * Plays short sounds through a sound port, subject to an on/off setting kept in a store. The first
 * play reads that setting and creates the players, and later plays take them from a map. The
 * switch is tested again after the waits, so turning it off while a sound is being prepared still
 * silences it.
 */
import { type KeyValueStore, keyValue } from '#platform/keyValue';
import { type SoundName, type SoundPlayer, type SoundsPort, sounds } from '#platform/sounds';
import { singleFlight } from '@/utils/async';

const SETTING = '@ui_sounds_enabled';
const VOLUME = 0.35;

/** The short confirmation sounds. Whatever fails here, the worst outcome is silence. */
export class UiSounds {
  private enabled = true;
  /**
   * Grows with each switch, so that setUp can tell whether its read of the store has been
   * overtaken.
   */
  private settingGeneration = 0;
  private audioReady = false;
  private readonly players = new Map<SoundName, SoundPlayer>();

  constructor(
    private readonly store: Pick<KeyValueStore, 'getItem' | 'setItem'>,
    private readonly port: SoundsPort,
  ) {}

  async play(name: SoundName): Promise<void> {
    if (!this.enabled) return;
    await this.setUp();
    const player = this.players.get(name);
    if (!this.enabled || !player) return;
    try {
      await this.port.respectSilence();
      await player.seekToStart();
      if (this.enabled) player.play();
    } catch {}
  }

  async setEnabled(enabled: boolean): Promise<void> {
    this.settingGeneration += 1;
    this.enabled = enabled;
    await this.store.setItem(SETTING, String(enabled)).catch(() => undefined);
  }

  async isEnabled(): Promise<boolean> {
    const stored = await this.store.getItem(SETTING).catch(() => null);
    // Only the stored word "false" means off; a missing value or a failed read counts as on.
    return stored !== 'false';
  }

  private readonly setUp = singleFlight(async () => {
    if (this.audioReady) return;
    const generation = this.settingGeneration;
    try {
      const stored = await this.store.getItem(SETTING);
      // A switch pressed during the read is newer than what the store answered.
      if (generation === this.settingGeneration) this.enabled = stored !== 'false';
    } catch {}
    try {
      await this.port.respectSilence();
      for (const name of ['success', 'send', 'celebrate', 'error'] as const) {
        this.players.set(name, this.port.createPlayer(name, VOLUME));
      }
    } catch {
      this.players.clear();
    }
    // Set after a failure too, so setup is not repeated: without players in the map, play returns
    // silently.
    this.audioReady = true;
  });
}

export const uiSounds = new UiSounds(keyValue, sounds);
