/*
 * Draws one work site as a card with its name, address, check-in line and programme, and hands a
 * press back to the parent through `onPress`. Everything comes ready in the `SiteContext` it is
 * given; nothing is loaded here. A site with coordinates also gets a footer with the distance and
 * a route button, which opens the directions link itself and keeps its own failure state. The two
 * press targets are siblings, so asking for the route does not open the details.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { links } from '#platform/links';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { getDirectionsUrl } from '@/config/mapService';
import { useMobileCopy } from '@/i18n';
import { hapticService } from '@/services/feedback';
import type { Coordinates } from '@/services/sites/projectPlace';
import type { SiteContext } from '@/services/sites/siteContexts';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { formatWorkerTime } from '@/utils/workerDate';
import { formatDistance } from './formatDistance';

export function LocationCard({ data, onPress }: { data: SiteContext; onPress(): void }) {
  const { copy } = useMobileCopy();
  const { project, coords, distanceM, isHere, checkInTime, program } = data;
  // Anything but a string gives the generic word, so the title and the route button's label have a
  // name to use. A missing address just drops its line.
  const name = typeof project.name === 'string' ? project.name : copy('Locație');
  const address = typeof project.address === 'string' ? project.address : '';
  // The label speaks for the whole row. Absent parts arrive as false, null or an empty string and
  // are filtered out before the join, so a checked-in site without address or programme reads
  // "Casa. Ești pontat aici. Apasă pentru detalii." with no stray full stops.
  const spoken = [
    name,
    address,
    isHere && copy('Ești pontat aici'),
    program && `${copy(program.when)} ${program.range}`,
  ];
  return (
    <View style={[layout.card, styles.card, isHere && styles.here]}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={[...spoken, copy('Apasă pentru detalii.')].filter(Boolean).join('. ')}
        onPress={() => {
          hapticService.light();
          onPress();
        }}
        style={({ pressed }) => [layout.row, styles.row, pressed && layout.pressed]}
      >
        <View style={styles.pin}>
          <Icon
            name={isHere ? 'location' : 'location-outline'}
            size={24}
            color={isHere ? GN_ACCENTS.lime : GN_ACCENTS.steel}
          />
        </View>
        <View style={[layout.grow, styles.texts]}>
          <FontScaleText style={type.strong}>{name}</FontScaleText>
          {!!address && (
            <FontScaleText numberOfLines={2} style={type.small}>
              {address}
            </FontScaleText>
          )}
          {isHere && (
            <FontScaleText style={[type.kicker, styles.checkedIn]}>
              {checkInTime
                ? copy('Pontat aici din {{time}}', { time: formatWorkerTime(checkInTime) })
                : copy('Ești pontat aici')}
            </FontScaleText>
          )}
          {program && (
            <FontScaleText
              style={[type.kicker, styles.program]}
            >{`${copy(program.when)} · ${program.range}`}</FontScaleText>
          )}
        </View>
        <Icon name="chevron-forward" size={18} color={INK_SURFACES.textFaint} />
      </Pressable>
      {coords && <Directions coords={coords} distanceM={distanceM} name={name} />}
    </View>
  );
}

function Directions({ coords, distanceM, name }: { coords: Coordinates; distanceM: number | null; name: string }) {
  const { copy } = useMobileCopy();
  const [hasFailed, setFailed] = useState(false);
  // Each try first clears the alert, so an old failure does not stay up while the link is being
  // opened again. The rejection ends here as state instead of going unhandled.
  const open = () => {
    hapticService.light();
    setFailed(false);
    links.open(getDirectionsUrl(coords)).catch(() => setFailed(true));
  };
  // An unknown distance still renders an empty text: with `space-between` that second child keeps
  // the button on the right. The test is for null and not for falsy, since 0 is a real distance.
  return (
    <View style={styles.footer}>
      <View style={styles.way}>
        <FontScaleText style={type.small}>{distanceM === null ? '' : formatDistance(distanceM)}</FontScaleText>
        <Button
          accessibilityLabel={copy('Navighează spre {{name}}', { name })}
          label={copy('Traseu')}
          onPress={open}
          size="sm"
          variant="secondary"
          icon="navigate-outline"
        />
      </View>
      {hasFailed && (
        <FontScaleText accessibilityRole="alert" style={type.warning}>
          {copy('Nu am putut deschide harta. Încearcă din nou.')}
        </FontScaleText>
      )}
    </View>
  );
}

/**
 * The card gives up its padding and the row takes 16 instead, so the pressable area and its
 * pressed look reach the card's edges.
 */
const styles = StyleSheet.create({
  card: { padding: 0 },
  here: { borderColor: GN_ACCENTS.limeSoft },
  row: { padding: 16 },
  pin: { alignSelf: 'flex-start' },
  texts: { gap: 3 },
  checkedIn: { color: GN_ACCENTS.lime },
  program: { color: INK_SURFACES.text },
  way: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', justifyContent: 'space-between', gap: 8 },
  footer: {
    gap: 8,
    marginHorizontal: 16,
    paddingVertical: 10,
    borderTopWidth: 1,
    borderTopColor: INK_SURFACES.surfaceHair,
  },
});
