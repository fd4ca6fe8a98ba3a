/*
 * Shows the photo strip of an issue and, for the worker who may resolve it, a form around that
 * strip with a text and a closing button. What is offered is decided by issueOffer; the typed
 * resolution and the photos live in actions.
 */
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { LucrarePhotoStrip } from '@/components/fieldWork/lucrare/LucrarePhotoStrip';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { TextField } from '@/components/TextField';
import { useMobileCopy } from '@/i18n';
import type { PlainRecord } from '@/utils/plainData';
import { issueOffer } from './detailRules';
import type { IssueActions } from './useIssueActions';

export function IssuePanel({ issue, actions, isBusy }: { issue: PlainRecord; actions: IssueActions; isBusy: boolean }) {
  const { copy } = useMobileCopy();
  const offer = issueOffer(issue);
  // Built once because it has two places: alone, or inside the form. Photos are optional, yet an
  // upload still under way disables the resolving button.
  const strip = <LucrarePhotoStrip disabled={isBusy} isHandedInAtOnce required={false} strip={actions.photos} />;
  // For 'photos' this returns the strip alone, and for null it returns null, so nothing is drawn.
  // Below this line the offer is 'resolve'.
  if (offer !== 'resolve') return offer && strip;
  const question = copy('Ce ai făcut ca să o rezolvi?');
  return (
    <View style={fieldLayout.card}>
      <Heading text={copy('Te ocupi de problema asta')} />
      <TextField
        accessibilityLabel={question}
        maxLength={4000}
        multiline
        onChangeText={actions.setResolution}
        placeholder={question}
        value={actions.resolution}
      />
      {strip}
      <Button
        icon="checkmark-done"
        isBusy={isBusy}
        isDisabled={actions.photos.uploading || !actions.saysEnough}
        label={copy('Am rezolvat')}
        onPress={actions.resolveIssue}
      />
    </View>
  );
}
