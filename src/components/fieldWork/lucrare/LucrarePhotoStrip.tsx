/*
 * Shows the photos of a task as tiles, each covered by its sending state, with a button to take
 * another. The photos and the actions on them come from `strip`; this component keeps no state and
 * hands each action the photo's `uri`. A failed photo can be sent again by pressing its tile,
 * while the other states only inform. The camera button goes away once `MAX_LUCRARE_PHOTOS` is
 * reached.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import type { LucrarePhotos } from '@/hooks/fieldWork/useLucrarePhotos';
import { useMobileCopy } from '@/i18n';
import { NOT_CONFIRMED } from '@/services/fieldWork/onlineCall';
import { type LucrarePhoto, MAX_LUCRARE_PHOTOS } from '@/services/fieldWork/tasks/lucrarePhoto';
import { INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { Button } from '../../Button';
import { Icon } from '../../Icon';
import { Pressable } from '../../Pressable';
import { layout, type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { PhotoTile } from '../PhotoTile';
import { FieldLabel, fieldLayout } from '../pieces';

interface LucrarePhotoStripProps {
  strip: Pick<LucrarePhotos, 'photos' | 'error' | 'take' | 'retry' | 'remove'>;
  /**
   * Changes only the label. Whether a missing photo holds back the report isn't decided here.
   */
  required: boolean;
  /** Each goes to the office as soon as it is sent, and the phone cannot take it back. */
  isHandedInAtOnce?: boolean;
  /**
   * Blocks taking, removing and sending again all at once.
   */
  disabled: boolean;
}

/**
 * Needs a text for each photo state, since `State` looks it up by the state's name.
 */
const SPOKEN = { failed: 'Poza nu s-a trimis. Încearcă din nou', uploading: 'Se trimite poza', ready: 'Poză trimisă' };

/**
 * The `uri` is both the React key and the handle for retry and remove, so no two photos in the
 * strip may share one. With `isHandedInAtOnce`, a photo can be removed only after it failed; one
 * that is still uploading already counts as out of the worker's hands.
 */
export function LucrarePhotoStrip({ strip, required, isHandedInAtOnce, disabled }: LucrarePhotoStripProps) {
  const { copy } = useMobileCopy();
  const { photos, error, take, retry, remove } = strip;
  return (
    <View style={fieldLayout.group}>
      <FieldLabel text={copy(required ? 'Poze (cerute de birou)' : 'Poze (opțional)')} />
      {photos.length > 0 && (
        <View style={fieldLayout.pair}>
          {photos.map(({ uri, state, isUnheard }, place) => (
            <PhotoTile
              key={uri}
              uri={uri}
              place={place}
              isDisabled={disabled}
              onRemove={isHandedInAtOnce && state !== 'failed' ? undefined : () => remove(uri)}
            >
              <State state={state} isUnheard={isUnheard} isDisabled={disabled} onRetry={() => retry(uri)} />
            </PhotoTile>
          ))}
        </View>
      )}
      {error && (
        <FontScaleText accessibilityLiveRegion="polite" style={type.warning}>
          {copy(error)}
        </FontScaleText>
      )}
      {photos.length < MAX_LUCRARE_PHOTOS && (
        <Button
          icon="camera-outline"
          isDisabled={disabled}
          label={copy(photos.length === 0 ? 'Fă o poză' : 'Încă o poză')}
          onPress={take}
          variant="outline"
        />
      )}
    </View>
  );
}

/**
 * `state` and `isUnheard` take their types from the photo itself, so a new photo state also shows
 * up as a type error in `SPOKEN`.
 */
interface StateProps extends Pick<LucrarePhoto, 'state' | 'isUnheard'> {
  isDisabled: boolean;
  onRetry(): void;
}

/**
 * Lies over the whole tile. For a sent photo it draws nothing but stays in place, because it
 * carries the spoken label. `isUnheard` replaces that label in whichever state the photo is.
 */
function State({ state, isUnheard, isDisabled, onRetry }: StateProps) {
  const { copy } = useMobileCopy();
  // The only state in which the overlay is a button; in the others it is announced as an image and
  // can't be pressed.
  const hasFailed = state === 'failed';
  return (
    <Pressable
      accessibilityRole={hasFailed ? 'button' : 'image'}
      accessibilityLabel={copy(isUnheard ? NOT_CONFIRMED : SPOKEN[state])}
      disabled={isDisabled || !hasFailed}
      onPress={onRetry}
      style={StyleSheet.absoluteFill}
    >
      {state !== 'ready' && (
        <View style={[layout.centre, styles.dimmed]}>
          {hasFailed ? (
            <Icon name="refresh" size={28} color={TONES.amber.base} />
          ) : (
            <ActivityIndicator color={TONES.blue.base} />
          )}
        </View>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({ dimmed: { backgroundColor: withOpacity(INK_SURFACES.pageBg, 0.65) } });
