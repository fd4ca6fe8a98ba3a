/*
 * Tells the worker that a signature is saved on the phone but not yet confirmed, and offers to
 * send it again. The intent comes from the saved confirmation, not from the current list, so it
 * names what was really signed. The retry resends that saved operation; its progress and error
 * come from the shared signing state.
 */
import { Button } from '@/components/Button';
import { MessageBanner } from '@/components/fieldWork/pieces';
import { WorkerListEmpty } from '@/components/list/WorkerList';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { WorkerDocumentSignIntent } from '@/services/mobileAgent/bridge';
import { Column } from '../pieces';
import type { Signing } from './useSigning';

export function WaitingView({ intent, signing }: { intent: WorkerDocumentSignIntent; signing: Signing }) {
  const { copy } = useMobileCopy();
  const { error, isBusy, retryPending } = signing;
  return (
    <Column>
      <WorkerListEmpty
        icon="cloud-upload-outline"
        title={copy('Semnătura este salvată pe telefon')}
        body={`${intent.formNumber} · ${intent.templateName}`}
      />
      <FontScaleText style={type.body}>
        {copy(
          'Așteaptă confirmarea serverului. Retrimiterea folosește exact aceeași semnătură și nu creează una nouă.',
        )}
      </FontScaleText>
      {!!error && <MessageBanner message={{ kind: 'error', text: error }} />}
      <Button size="lg" label={copy('Verifică și retrimite confirmarea')} isBusy={isBusy} onPress={retryPending} />
    </Column>
  );
}
