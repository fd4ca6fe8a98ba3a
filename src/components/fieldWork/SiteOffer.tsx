/*
 * Wraps a form's choice of locations, passed as children, in what there is to say about the list.
 * Above it stands a line for a list that is loading, missing or last checked before the connection
 * went; below it, a warning when the chosen location is not on the list and a button to the
 * worker's locations. With a ready, complete and online list and a valid choice, only the children
 * are drawn.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import type { AssignedProjectsState } from '@/services/fieldWork/assignedProjects';
import { TONES } from '@/theme/ink';
import { Button } from '../Button';
import { layout, type } from '../pageStyles';
import { CopyText } from '../text';
import { fieldLayout } from './pieces';

interface SiteOfferProps {
  /**
   * Loading has its own text below, so whyNone has to cover the remaining kinds; a new kind
   * without a text there fails type checking.
   */
  sites: AssignedProjectsState;
  isChosen: boolean;
  /** With "ready" there are some, and the one of the form is not among them. */
  whyNone: Record<Exclude<AssignedProjectsState['kind'], 'loading'>, string>;
  onViewProjects(): void;
  children?: ReactNode;
}

/**
 * Shown whenever the list is partial, whatever its kind, because a short list looks just like a
 * complete one.
 */
export const PARTIAL_SITES =
  'Lista locațiilor este parțială. Dacă lipsește locația ta, cere responsabilului să verifice repartizarea.';

/** What a form says of the locations that it offers, and where the worker sees them all. */
export function SiteOffer({ sites, isChosen, whyNone, onViewProjects, children }: SiteOfferProps) {
  const { copy } = useMobileCopy();
  const { kind, partial, offline } = sites;
  const isLoading = kind === 'loading';
  // Example: ready, offline, chosen and not partial gives the small line and no button. Ready but
  // not chosen gives the alert and the button. While loading there is no button, as the outcome is
  // still open.
  return (
    <View style={fieldLayout.group}>
      {(kind !== 'ready' || offline) && (
        <View accessibilityLiveRegion="polite" style={layout.row}>
          {isLoading && <ActivityIndicator color={TONES.blue.base} />}
          <CopyText style={[isLoading || kind === 'ready' ? type.small : type.warning, layout.grow]}>
            {isLoading
              ? 'Se verifică locațiile repartizate…'
              : kind === 'ready'
                ? 'Locații din ultima verificare. Serverul verifică din nou repartizarea când revine internetul.'
                : whyNone[kind]}
          </CopyText>
        </View>
      )}
      {partial && <CopyText style={type.small}>{PARTIAL_SITES}</CopyText>}
      {children}
      {kind === 'ready' && !isChosen && (
        <CopyText accessibilityRole="alert" style={type.warning}>
          {whyNone.ready}
        </CopyText>
      )}
      {!isLoading && (kind !== 'ready' || !isChosen || partial) && (
        <Button label={copy('Vezi locațiile mele')} onPress={onViewProjects} variant="outline" />
      )}
    </View>
  );
}
