/*
 * Shows one work site in a full-size sheet. The project, what the opener already knows of the site
 * and the active shift go through deriveSiteFacts, and the sections draw what comes out of it. The
 * tasks are read by SiteTasks from the project id alone. For materials there are two ways: a
 * worker with a session token is led to the materials screen, and one without gets
 * QuickRequestForm in the sheet, with its state held here. Leaving for another screen closes the
 * sheet first.
 */
import { type Href, router } from 'expo-router';
import { StyleSheet, View } from 'react-native';
import { links } from '#platform/links';
import { getDirectionsUrl } from '@/config/mapService';
import { useHasToken } from '@/hooks/useSessionOwner';
import { getMobileLocale, useMobileCopy } from '@/i18n';
import { hapticService } from '@/services/feedback';
import { alertService } from '@/services/feedback/alertService';
import type { Coordinates } from '@/services/sites/projectPlace';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { GN_ACCENTS } from '@/theme/ink';
import { AuroraRule } from '../../Aurora';
import { Button } from '../../Button';
import { Heading } from '../../Heading';
import { Icon } from '../../Icon';
import { InkGlow } from '../../InkGlow';
import { Modal } from '../../Modal';
import { layout, type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { FactRow } from '../pieces';
import { QuickRequestForm } from './QuickRequestForm';
import { SiteTasks } from './SiteTasks';
import { deriveSiteFacts, formatDistance, type ProjectSiteContext } from './siteFacts';
import { useQuickRequest } from './useQuickRequest';

interface ProjectDetailModalProps {
  isOpen: boolean;
  onClose(): void;
  /**
   * Without a project nothing is drawn, even when isOpen is true.
   */
  project?: BootstrapProject | null;
  /**
   * What is given here wins over what the sheet would work out from the project and the shift;
   * entries may be left out one by one.
   */
  siteContext?: ProjectSiteContext | null;
}

/**
 * Opening a map can fail on the phone, and the promise is not awaited by the button. The catch
 * turns that failure into a message instead of an unhandled rejection.
 */
function navigateTo(coords: Coordinates): void {
  hapticService.light();
  links
    .open(getDirectionsUrl(coords))
    .catch(() =>
      alertService.show({ title: 'Harta nu s-a deschis', message: 'Încearcă din nou. Adresa locației rămâne aici.' }),
    );
}

/** One work site: the way there, the worker's shift and tasks at it, and a request for materials. */
export function ProjectDetailModal({ isOpen, onClose, project, siteContext }: ProjectDetailModalProps) {
  const { copy } = useMobileCopy();
  const hasToken = useHasToken();
  // Called before the early return below, because React needs the same hooks on each render and
  // the project may arrive later. As the state lives here and not in the form, typed text is still
  // there after the form is hidden and shown again.
  const quickRequest = useQuickRequest();
  if (!project) return null;

  // The active session is a plain read during render and not a subscription, so a shift that
  // starts or ends shows with the next render of the sheet.
  const facts = deriveSiteFacts(project, siteContext ?? {}, timeTrackingService.getActiveSession());
  const { title, coords, distanceM, program, isHere } = facts;
  // Closing comes before the push, so the sheet does not stay open over the screen that is being
  // entered.
  const leaveFor = (screen: Href) => {
    onClose();
    router.push(screen);
  };
  // The choice is made at the press. With a token the materials screen is told to open a request
  // and for which site; the quick form would be of no use there, since its send returns at once
  // when the store holds a token. For the same reason the form further down is drawn only while
  // there is no token, even if it was shown before.
  const askForMaterials = () => {
    hapticService.light();
    if (hasToken) leaveFor({ pathname: '/materiale', params: { open: 'request', projectId: project._id } });
    else quickRequest.setShown(true);
  };
  // Optional parts depend on the facts: the distance line needs a distance that is not null, so 0
  // m is still shown, the map button needs coordinates, and the schedule row needs a program.
  return (
    <Modal dark isOpen={isOpen} onClose={onClose} size="full" title={title}>
      <View style={styles.body}>
        <View pointerEvents="none" style={styles.glow}>
          <InkGlow color={GN_ACCENTS.steel} intensity={0.1} />
        </View>
        <View style={styles.section}>
          <View style={layout.row}>
            <Icon name="location-outline" size={22} color={GN_ACCENTS.steel} />
            <View style={layout.grow}>
              <FontScaleText style={type.body}>{facts.address}</FontScaleText>
              {distanceM !== null && (
                <FontScaleText style={type.small}>
                  {copy('la {{distance}}', { distance: formatDistance(distanceM, getMobileLocale()) })}
                </FontScaleText>
              )}
            </View>
          </View>
          {coords && (
            <Button
              accessibilityLabel={copy('Navighează către {{name}}', { name: title })}
              icon="navigate"
              label={copy('Navighează cu harta')}
              onPress={() => navigateTo(coords)}
            />
          )}
        </View>
        <AuroraRule />
        <View style={styles.section}>
          <Heading text={copy('Tura ta aici')} />
          <FactRow
            icon={isHere ? 'checkmark-circle' : 'time-outline'}
            color={isHere ? GN_ACCENTS.lime : undefined}
            label={copy('Pontaj')}
            value={facts.presence}
          />
          {program && (
            <FactRow
              icon="calendar-clear-outline"
              label={copy('Programul tău')}
              value={`${copy(program.when)} · ${program.range}`}
            />
          )}
        </View>
        <SiteTasks onOpenMyWork={() => leaveFor('/teren')} projectId={project._id} />
        <View style={styles.section}>
          <Heading text={copy('Materiale')} />
          {quickRequest.isShown && !hasToken ? (
            <QuickRequestForm projectId={project._id} request={quickRequest} />
          ) : (
            <Button
              accessibilityLabel={copy('Cere materiale pentru {{name}}', { name: title })}
              icon="cube-outline"
              label={copy('Cere materiale')}
              onPress={askForMaterials}
              variant="secondary"
            />
          )}
        </View>
      </View>
    </Modal>
  );
}

/**
 * The glow is positioned absolutely, so it takes no space among the sections and the gap of the
 * body does not apply to it. Its negative offsets reach out past the padding around the body.
 */
const styles = StyleSheet.create({
  body: { gap: 28, paddingVertical: 12 },
  /** To the edges of the sheet. */
  glow: { position: 'absolute', top: -8, left: -20, right: -20, height: 260 },
  section: { gap: 14 },
});
