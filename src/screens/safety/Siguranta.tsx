/*
 * Shows a signed-in worker his safety records and the requirements of his sites, or a request to
 * sign in when there is no session key. One call of `useMySafety` feeds both the site section and
 * the two registers, so they work from the same result. A failure, reported by that hook or thrown
 * while drawing, ends in the same notice with the same retry. The records are turned into words
 * before they reach the registers, which know nothing of their kinds.
 */
import { router } from 'expo-router';
import { ActivityIndicator, View } from 'react-native';
import { Button } from '@/components/Button';
import { Banner, fieldLayout } from '@/components/fieldWork/pieces';
import { Heading } from '@/components/Heading';
import { Icon, type IconName } from '@/components/Icon';
import { Page } from '@/components/Page';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy, useTranslation } from '@/i18n';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { SafetyFailure, SafetyQueryBoundary } from './SafetyQueryBoundary';
import { SiteRequirements } from './SiteRequirements';
import { handoverWords, type RecordWords, trainingWords, type WorkerSafetyRecords } from './safetyRecords';
import { useMySafety } from './useMySafety';

/** The worker's own trainings and protective equipment, and what a site asks of him. It only reads. */
export function Siguranta() {
  const { copy } = useMobileCopy();
  const { t } = useTranslation();
  // The session key is also the React key of the boundary, so another session starts with fresh
  // content and does not inherit a failure or an attempt count.
  const { key } = useWorkerSession();
  return (
    <Page
      title={copy('Siguranța mea')}
      subtitle={t('workerScreens.safetySubtitle')}
      backIcon="chevron-back"
      backLabel={copy('Înapoi')}
    >
      {key ? (
        <SafetyQueryBoundary key={key}>{(retry) => <SafetyContent retry={retry} />}</SafetyQueryBoundary>
      ) : (
        <CopyText style={type.body}>Autentifică-te pentru a vedea propriile înregistrări SSM și EIP.</CopyText>
      )}
    </Page>
  );
}

function SafetyContent({ retry }: { retry(): void }) {
  const safety = useMySafety();
  // The hook reports this failure as a value, so the boundary's own state is still clean. Its
  // retry works all the same, because the raised attempt remounts this component and `useMySafety`
  // starts over.
  if (safety.hasFailed) return <SafetyFailure retry={retry} />;
  // The site section does not wait for the records. While these are undefined, the spinner turns
  // only in the `loading` state; in another state nothing stands in their place here, and no empty
  // register is drawn that would claim there are no records.
  return (
    <>
      <SiteRequirements safety={safety} />
      {safety.records === undefined ? (
        safety.state === 'loading' && <ActivityIndicator color={TONES.blue.base} size="large" />
      ) : (
        <Records records={safety.records} />
      )}
    </>
  );
}

/**
 * Partial coverage adds a warning above the registers but hides nothing: the records that did
 * arrive are still listed.
 */
function Records({ records: { coverage, training, eip } }: { records: WorkerSafetyRecords }) {
  const { t } = useTranslation();
  return (
    <>
      {coverage === 'partial' && (
        <CopyText style={type.warning}>Istoricul este parțial. Cere responsabilului SSM dosarul complet.</CopyText>
      )}
      <Register icon="book-outline" name="training" records={training.map(trainingWords)} />
      <Register icon="shirt-outline" name="equipment" records={eip.map(handoverWords)} />
      <Banner icon="information-circle-outline" text={t('workerScreens.safetyNote')} />
      <Button
        icon="document-text-outline"
        label={t('workerScreens.documents')}
        onPress={() => router.push('/documente-teren')}
      />
      <Button
        icon="construct-outline"
        label={t('workerScreens.reportEquipment')}
        onPress={() => router.push('/teren-problema')}
        variant="outline"
      />
    </>
  );
}

/**
 * `name` is part of the translation keys: `training` reads `trainingTitle`, `trainingEmpty` and
 * `trainingHint` under `workerScreens`. A further name needs all three texts.
 */
function Register({ icon, name, records }: { icon: IconName; name: 'training' | 'equipment'; records: RecordWords[] }) {
  const { t } = useTranslation();
  const none = { id: 'none', title: t(`workerScreens.${name}Empty`), lines: [t(`workerScreens.${name}Hint`)] };
  // Each record's `id` is its React key and has to be unique within the register. `accessible`
  // makes a screen reader take a card's title and lines as one element.
  return (
    <View style={fieldLayout.group}>
      <View style={layout.row}>
        <Icon color={GN_ACCENTS.steel} name={icon} size={24} />
        <View style={layout.grow}>
          <Heading text={t(`workerScreens.${name}Title`)} />
          <FontScaleText style={type.small}>{t('workerScreens.records', { count: records.length })}</FontScaleText>
        </View>
      </View>
      {(records.length > 0 ? records : [none]).map(({ id, title, lines }) => (
        <View key={id} accessible style={layout.card}>
          <FontScaleText style={type.strong}>{title}</FontScaleText>
          <FontScaleText style={type.small}>{lines.join('\n')}</FontScaleText>
        </View>
      ))}
    </View>
  );
}
