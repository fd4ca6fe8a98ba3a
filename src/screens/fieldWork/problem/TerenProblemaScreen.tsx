/*
 * Runs the problem report screen, from route parameters to the saved notice. The parameters become
 * a `ReportEntry`, the session boundary wraps the form, and `useProblemForm` owns the draft, the
 * choices and the saving, while the components here display its state and call its actions. Once
 * `isSaved` is set, the form gives way to a confirmation that leads back to the work list.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { AskFirstLink } from '@/components/AskFirstLink';
import { Button } from '@/components/Button';
import { EntryDay } from '@/components/fieldWork/EntryDay';
import { Banner } from '@/components/fieldWork/pieces';
import { CentredNotice } from '@/components/hours/CentredNotice';
import { Page } from '@/components/Page';
import { type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText } from '@/components/text';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useMobileCopy } from '@/i18n';
import { ProblemFields } from './ProblemFields';
import { draftNote, type ReportEntry } from './problemRules';
import { SiteChooser } from './SiteChooser';
import { useProblemForm } from './useProblemForm';

/** A problem on a site: a draft on the phone until it is saved, then one report that sends itself. */
export function TerenProblemaScreen() {
  const { projectId, category } = useLocalSearchParams();
  // A route parameter can arrive as an array or be missing, so only a non-empty string counts as a
  // project. A category other than `safety` becomes `other`.
  const entry: ReportEntry = {
    entryProjectId: (typeof projectId === 'string' && projectId) || null,
    entryCategory: category === 'safety' ? 'safety' : 'other',
  };
  // The key is the entry's content, so a re-render with equal parameters keeps the form, while a
  // switch from `other` to `safety` mounts a new one. Without it, `useProblemForm` would carry its
  // state over from the previous entry.
  return (
    <WorkerHistorySessionBoundary
      title="Raportează problemă"
      message="Accesul contului trebuie verificat. Intră din nou în cont înainte de a trimite; formularul salvat rămâne pe telefon."
    >
      <ReportForm key={JSON.stringify(entry)} {...entry} />
    </WorkerHistorySessionBoundary>
  );
}

function ReportForm(entry: ReportEntry) {
  const { copy } = useMobileCopy();
  const form = useProblemForm(entry);
  const { draft } = form;
  // Shared by the form and the confirmation, so going back runs `form.leave` in both.
  const head = { onBack: form.leave, title: copy('Raportează problemă') };

  if (form.isSaved) {
    return (
      <Page {...head}>
        <CentredNotice
          body={copy('Raportul se trimite automat când există internet. Nu trebuie introdus din nou.')}
          icon="checkmark"
          title={copy('Salvată pe telefon')}
          tone="green"
        >
          <Button label={copy('Înapoi la Munca mea')} onPress={() => router.dismissTo('/teren')} />
        </CentredNotice>
      </Page>
    );
  }
  // Reading and saving the draft can each fail; `draft.error` picks the wording, and both use the
  // same `retry`. The delete link normally needs content, but a `read` error shows it as well,
  // since a draft that cannot be read cannot prove it has content and the worker may still want to
  // be rid of it. Deleting is asked about first and blocked while the form is busy. Saving stays
  // disabled until `isComplete`.
  return (
    <Page {...head}>
      <Banner
        icon={draft.error ? 'alert-circle-outline' : 'phone-portrait-outline'}
        isWarning={!!draft.error}
        text={copy(draftNote(draft, form.hasContent))}
      >
        {draft.error && (
          <TextLink
            iconBefore="refresh"
            label={copy(draft.error === 'read' ? 'Reîncearcă citirea formularului' : 'Reîncearcă salvarea ciornei')}
            onPress={draft.editor.retry}
          />
        )}
      </Banner>
      <EntryDay meant={form.meant} onToday={form.makeTodays} />
      <SiteChooser form={form} />
      <ProblemFields form={form} />
      <CopyText style={type.small}>
        O poziție recentă, deja verificată, poate însoți raportul. Poți raporta problema și dacă poziția nu este
        disponibilă.
      </CopyText>
      {form.message && <Banner icon="alert-circle-outline" isWarning text={copy(form.message)} />}
      <Button
        icon="save-outline"
        isBusy={form.isBusy}
        isDisabled={!form.isComplete}
        label={copy('Salvează problema')}
        onPress={form.save}
        size="lg"
      />
      {(draft.error === 'read' || form.hasContent) && (
        <AskFirstLink
          cancelLabel={copy('Păstrează ciorna')}
          confirmLabel={copy('Șterge ciorna')}
          link={{ label: copy('Șterge ciorna'), isDisabled: form.isBusy, tone: 'red' }}
          message={copy('Se șterge doar formularul de pe acest telefon. Rapoartele deja înregistrate rămân păstrate.')}
          onConfirm={form.discard}
          title={copy('Ștergi ciorna raportului?')}
        />
      )}
    </Page>
  );
}
