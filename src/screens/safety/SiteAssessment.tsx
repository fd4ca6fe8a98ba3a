/*
 * Shows what one site demands of a worker for safety: declared hazards, needed equipment,
 * certifications and the person to ask. It draws on the records and state that useMySafety returns
 * and asks for nothing itself. The status is sorted out first: records still missing give a line
 * of muted text, and a refused or unconfirmed site gives a single warning. What is left shows
 * either the assessment or the warning that none is configured, followed by a button to report a
 * problem at that site. Codes become words through the helpers of safetyRecords before they reach
 * the lists.
 */
import { router } from 'expo-router';
import { View } from 'react-native';
import { Button } from '@/components/Button';
import { IconLine } from '@/components/fieldWork/pieces';
import { type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { equipmentWords, hazardWords, type SiteSafetyAssessment, versionWords } from './safetyRecords';
import type { MySafety } from './useMySafety';

const WITHOUT_ASSESSMENT = {
  unavailable: 'Evaluarea locației nu poate fi confirmată. Cere responsabilului SSM să verifice configurația.',
  forbidden: 'Nu mai ai acces la această locație. Alege o locație atribuită sau contactează firma.',
  notConfigured: 'Firma nu a configurat o evaluare pentru această locație. Asta nu înseamnă că nu există riscuri.',
};

export function SiteAssessment({ records, state }: Pick<MySafety, 'records' | 'state'>) {
  const { copy } = useMobileCopy();
  // Undefined means that no answer is there yet, so the text depends on whether the query is still
  // loading. An answer that has come without a site section is a different case and gets the
  // warning further down.
  if (records === undefined) {
    return (
      <CopyText accessibilityLiveRegion="polite" style={type.muted}>
        {state === 'loading' ? 'Se încarcă evaluarea locației…' : 'Evaluarea locației apare când revine internetul.'}
      </CopyText>
    );
  }
  const warning = (text: string) => <FontScaleText style={type.warning}>{copy(text)}</FontScaleText>;
  const site = records.projectSafety;
  // A null or absent section counts as unconfirmed, so an empty answer cannot be read as a site
  // without risks.
  if (!site || site.status === 'unavailable') return warning(WITHOUT_ASSESSMENT.unavailable);
  if (site.status === 'forbidden') return warning(WITHOUT_ASSESSMENT.forbidden);
  // The id comes from the answer and not from the picker, so the report concerns the site whose
  // assessment is on the screen.
  const params = { projectId: site.projectId, category: 'safety' };
  // A site without a configured assessment keeps the report button, while an unavailable or
  // forbidden one has already returned above with its warning alone.
  return (
    <>
      {site.status === 'not_configured' ? warning(WITHOUT_ASSESSMENT.notConfigured) : <Assessment site={site} />}
      <Button
        icon="alert-circle-outline"
        label={copy('Raportează o problemă aici')}
        onPress={() => router.push({ pathname: '/teren-problema', params })}
        variant="outline"
      />
    </>
  );
}

function Assessment({ site }: { site: SiteSafetyAssessment }) {
  const { copy } = useMobileCopy();
  // Hazards and equipment arrive as codes and are translated one by one, whereas certifications
  // are shown just as the record holds them. Only a coverage of exactly "partial" brings the
  // warning; a missing coverage brings none. An empty coordinator name is replaced by a text, an
  // empty phone number leaves its line out.
  return (
    <>
      <FontScaleText style={type.small}>{versionWords(site)}</FontScaleText>
      {site.coverage === 'partial' && (
        <CopyText style={type.warning}>
          Cerințele afișate sunt parțiale. Cere responsabilului SSM lista completă.
        </CopyText>
      )}
      <Requirements items={site.hazardTypes.map(hazardWords)} title={copy('Riscuri declarate')} />
      <Requirements items={site.requiredEIP.map(equipmentWords)} title={copy('Echipament necesar aici')} />
      <Requirements items={site.requiredCertifications} title={copy('Certificări necesare aici')} />
      <View>
        <CopyText style={type.strong}>Responsabil SSM</CopyText>
        <FontScaleText style={type.body}>{site.coordinatorName || copy('Responsabil neînregistrat')}</FontScaleText>
        {!!site.coordinatorPhone && (
          <FontScaleText selectable style={type.body}>
            {site.coordinatorPhone}
          </FontScaleText>
        )}
      </View>
      <CopyText style={type.small}>
        Acestea sunt cerințele locației, nu confirmarea că ai primit echipamentul sau instructajul.
      </CopyText>
    </>
  );
}

/**
 * An empty list still shows its title with a line saying that nothing is recorded, so the worker
 * can tell an empty category from one that was left out. Title and items must come in already
 * translated.
 */
function Requirements({ title, items }: { title: string; items: readonly string[] }) {
  return (
    <View style={LIST}>
      <FontScaleText style={type.strong}>{title}</FontScaleText>
      {items.length === 0 && <CopyText style={type.small}>Nicio cerință înregistrată în această categorie.</CopyText>}
      {items.map((item, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two unknown hazards read alike
        <IconLine key={place} icon="remove-outline" text={item} />
      ))}
    </View>
  );
}

const LIST = { gap: 4 };
