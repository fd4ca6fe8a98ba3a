/*
 * Opens a message's photo or voice note from a temporary uri and has that copy removed once it is
 * no longer shown or played. A photo's uri goes into the store for the screen to render, while a
 * voice note goes to one player that is made on first use and then reused. An open takes a number
 * when it starts, and one that is overtaken by a newer open or by the screen closing removes its
 * copy instead of showing it.
 */
import { createStore } from 'zustand/vanilla';
import { type AudioPlayer, audio } from '#platform/audio';
import type { MediaKind } from '@/database/mobileAgentV1';
import {
  openMobileAgentRelease1ConversationMedia,
  removeMobileAgentRelease1TemporaryMedia,
} from '@/services/mobileAgent/bridge';
import type { ScreenLink } from './useHeldView';

async function remove(uri: string | null): Promise<void> {
  if (uri) await removeMobileAgentRelease1TemporaryMedia(uri).catch(() => undefined);
}

/** Shows one photo and plays one voice note. Their plain copies last no longer than that. */
export class MediaViewer {
  readonly store = createStore(() => ({ openingId: null as string | null, photoUri: null as string | null }));
  private player: AudioPlayer | null = null;
  private voiceUri: string | null = null;
  private latestOpen = 0;

  constructor(private readonly screen: ScreenLink) {}

  open = async (wanted: { messageId: string; mediaKind: MediaKind }): Promise<void> => {
    if (!this.screen.isCurrent()) return;
    this.latestOpen += 1;
    const number = this.latestOpen;
    const isCurrent = () => number === this.latestOpen && this.screen.isCurrent();
    const complain = (text: string) => isCurrent() && this.screen.showError(text);
    this.store.setState({ openingId: wanted.messageId });
    this.screen.showError(null);

    const opened = await openMobileAgentRelease1ConversationMedia(wanted).catch(() => null);
    if (!opened) {
      complain(
        'Atașamentul nu poate fi verificat acum. Dacă nu a mai fost deschis pe acest telefon, este nevoie de internet.',
      );
    } else if (!isCurrent()) {
      await remove(opened.uri);
    } else if (wanted.mediaKind === 'photo') {
      // The old photo goes first: closePhoto reads the uri from the store, so after the new one
      // was set it would remove the wrong copy.
      this.closePhoto();
      this.store.setState({ photoUri: opened.uri });
    } else {
      await this.play(opened.uri, isCurrent).catch(() =>
        complain('Înregistrarea nu poate fi redată acum. Încearcă din nou.'),
      );
    }
    // An overtaken open leaves openingId alone, since by now it names the newer message.
    if (isCurrent()) this.store.setState({ openingId: null });
  };

  closePhoto = (): void => {
    void remove(this.store.getState().photoUri);
    this.store.setState({ photoUri: null });
  };

  close(): void {
    this.closePhoto();
    // stopVoice pauses before it returns its promise, so the pause still reaches the player ahead
    // of the release below.
    void this.stopVoice();
    this.player?.release();
    this.player = null;
  }

  private async play(uri: string, isCurrent: () => boolean): Promise<void> {
    try {
      await this.stopVoice();
      if (isCurrent()) await audio.setMode('playback');
      // Asked again after the waits. The uri is not yet in voiceUri, so stopVoice would not remove
      // it.
      if (!isCurrent()) return await remove(uri);
      this.player ??= audio.createPlayer(() => void this.stopVoice());
      this.voiceUri = uri;
      await this.player.play(uri);
    } catch (error) {
      await remove(uri);
      throw error;
    }
  }

  private stopVoice(): Promise<void> {
    const uri = this.voiceUri;
    // Cleared at once, so that a second call finds null and neither pauses nor removes again.
    this.voiceUri = null;
    if (uri) this.player?.pause();
    return remove(uri);
  }
}
