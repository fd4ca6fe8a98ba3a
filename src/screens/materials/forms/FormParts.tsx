/*
 * Holds the frame that a material form stands in, with the site and task choices that go inside
 * it. The sheet moves through three states: a draft still loading or unreadable, the fields with
 * their send button, and the saved message. A submission on the draft freezes it: from then on the
 * send part offers only to repeat the same send. The parts keep no state of their own, so each
 * choice goes straight back to the form hook that owns the draft.
 */
import type { ReactNode } from 'react';
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { Choices, FieldLabel } from '@/components/fieldWork/pieces';
import { Icon } from '@/components/Icon';
import { MaterialProjectChoices } from '@/components/materials/MaterialProjectChoices';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { openScreen } from '@/components/openScreen';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import type { OpenMaterialDraft } from '@/hooks/materials/useMaterialDraft';
import { useMobileCopy } from '@/i18n';
import type { MaterialDraft } from '@/services/materials/drafts/draftService';
import { TONES } from '@/theme/ink';
import type { MaterialFormProps, useMaterialForm } from './useMaterialForm';

/**
 * Narrowed to what these parts read, so that a form with any kind of draft fits as long as its
 * editor can retry.
 */
type DraftProps = { draft: Pick<OpenMaterialDraft<MaterialDraft>, 'value' | 'error'> & { editor: { retry(): void } } };
type FormProps = { form: ReturnType<typeof useMaterialForm> };

interface FormSheetProps extends SendPartProps {
  visible: boolean;
  onClose(): void;
  title: string;
  savedTitle: string;
  savedText: string;
  /**
   * The caller builds these elements before the sheet decides whether to show them, so it has to
   * check for a loaded draft itself before reading values from it.
   */
  children: ReactNode;
}

/** What a letter changes is drawn again: the form belongs to its sheet, and not to the page behind it. */
export interface MaterialSheetProps extends MaterialFormProps {
  /** An open form waits unseen while another screen is in front. */
  visible: boolean;
  onClose(): void;
}

/** The sheet of one form, whose children stand in it once the draft is loaded. */
export function FormSheet(props: FormSheetProps) {
  const { copy } = useMobileCopy();
  const { form, visible, onClose, title, savedTitle, savedText, children } = props;
  // Saved is asked first in each branch below, so a finished form shows its message whatever has
  // become of the draft value by then.
  return (
    <WorkerSheet dark scrollable visible={visible} onClose={onClose} title={copy(form.isSaved ? savedTitle : title)}>
      <View style={styles.form}>
        {form.isSaved && (
          <>
            <View accessibilityLiveRegion="polite" style={layout.row}>
              <Icon name="checkmark-circle-outline" size={28} color={TONES.green.base} />
              <CopyText style={[type.body, layout.grow]}>{savedText}</CopyText>
            </View>
            <Button label={copy('Gata')} onPress={onClose} />
          </>
        )}
        {!form.isSaved && !form.draft.value && <FormNotLoaded draft={form.draft} />}
        {!form.isSaved && form.draft.value && (
          <>
            {children}
            <SendPart {...props} />
          </>
        )}
      </View>
    </WorkerSheet>
  );
}

/**
 * Stands in only while there is no value, so any error here is taken as a failed read. No fields
 * and no send button are drawn beside it: the way on is to read the draft again.
 */
function FormNotLoaded({ draft: { error, editor } }: DraftProps) {
  const { copy } = useMobileCopy();
  if (!error) return <CopyText style={type.muted}>Se verifică formularul salvat…</CopyText>;
  return (
    <>
      <CopyText accessibilityRole="alert" style={styles.error}>
        Formularul salvat nu poate fi citit. Reîncearcă înainte de a începe altul.
      </CopyText>
      <Button variant="outline" label={copy('Reîncearcă citirea formularului')} onPress={() => editor.retry()} />
    </>
  );
}

export function viewLocations(leave: () => void): void {
  // Leaving comes first, so that the sheet has been told to close before the projects tab opens.
  leave();
  openScreen('/(tabs)/projects');
}

interface SiteChipsProps extends FormProps {
  label: string;
  onLeave(): void;
}

export function SiteChips({ form, label, onLeave }: SiteChipsProps) {
  return (
    <View style={styles.group}>
      <FieldLabel text={label} />
      <MaterialProjectChoices
        state={form.sites}
        selectedId={form.siteId}
        onSelect={form.chooseSite}
        onViewProjects={() => viewLocations(onLeave)}
      />
    </View>
  );
}

export function TaskChips({ form }: FormProps) {
  const { copy } = useMobileCopy();
  const { taskId, tasks, chooseTask } = form;
  // With no tasks to offer the question is dropped, unless one is already chosen: that choice must
  // stay visible, or it would go out with the form unseen.
  if (tasks.length === 0 && !taskId) return null;
  // A chosen task can be absent from the list. It then gets an option with a general name: with t9
  // chosen and only t1 and t2 listed, the options are none, the general one, t1 and t2. Without it
  // no option would appear chosen, though t9 is still in the draft.
  const isListed = !taskId || tasks.some(({ id }) => id === taskId);
  return (
    <Choices
      label={copy('Pentru ce lucrare? (opțional)')}
      chosen={taskId}
      onChoose={chooseTask}
      options={[
        { value: null, text: copy('Nicio lucrare anume') },
        ...(isListed ? [] : [{ value: taskId, text: copy('Lucrare') }]),
        ...tasks.map(({ id, title }) => ({ value: id, text: title })),
      ]}
    />
  );
}

interface SendPartProps {
  form: FormProps['form'] & DraftProps;
  failure: string;
  label: string;
  /**
   * Replaces the label for screen readers, but only before the draft is frozen; after that
   * labelAgain is both shown and read out.
   */
  accessibilityLabel?: string;
  /** Of a form whose earlier send has not come to its end. */
  labelAgain: string;
  hint?: string;
}

/** What went wrong, and the button that sends. */
function SendPart({ form, failure, label, labelAgain, accessibilityLabel, hint }: SendPartProps) {
  const { copy } = useMobileCopy();
  const { draft } = form;
  // A submission means that a send was already prepared from these values. The button then changes
  // its label, and the hint and the link for saving again disappear, since the button itself
  // repeats the send.
  const isFrozen = !!draft.value?.submission;
  // A failed write to the phone is told even if nothing was sent yet. When a send has failed too,
  // the failure text of the form takes its place, while the link to save again remains for a draft
  // that is not frozen.
  const isUnwritten = draft.error === 'write';
  return (
    <View style={styles.group}>
      {(form.hasFailed || isUnwritten) && (
        <FontScaleText accessibilityRole="alert" style={styles.error}>
          {copy(form.hasFailed ? failure : 'Nu s-a putut salva pe telefon. Încearcă din nou.')}
        </FontScaleText>
      )}
      {isUnwritten && !isFrozen && (
        <TextLink
          iconBefore="refresh"
          label={copy('Reîncearcă salvarea formularului')}
          onPress={() => draft.editor.retry()}
        />
      )}
      <Button
        size="lg"
        label={copy(isFrozen ? labelAgain : label)}
        accessibilityLabel={copy(isFrozen ? labelAgain : (accessibilityLabel ?? label))}
        isBusy={form.isSending}
        isDisabled={!form.canSend}
        onPress={form.send}
      />
      {hint && !isFrozen && <CopyText style={styles.hint}>{hint}</CopyText>}
    </View>
  );
}
