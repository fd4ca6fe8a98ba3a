import { ActivityIndicator, Keyboard, View } from 'react-native';
import { Button } from '@/components/Button';
import { ChoiceRow } from '@/components/ChoiceRow';
import { FieldLabel, fieldLayout } from '@/components/fieldWork/pieces';
import { openScreen } from '@/components/openScreen';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import { siteMessage } from './problemRules';
import type { ProblemForm } from './useProblemForm';

export function SiteChooser({ form }: { form: ProblemForm }) {
  const { copy } = useMobileCopy();
  const { sites, siteId } = form;
  const site = sites.projects.find(({ id }) => id === siteId);
  const message = siteMessage(sites);
  const isLoading = sites.kind === 'loading';
  const prompt = copy('Alege locația');
  const partialNote = sites.partial && (
    <CopyText style={type.small}>
      Lista locațiilor este parțială. Dacă lipsește locația ta, cere responsabilului să verifice repartizarea.
    </CopyText>
  );
  const open = () => {
    Keyboard.dismiss();
    form.setOverlay('sites');
  };
  const choose = (projectId: string) => {
    form.chooseSite(projectId);
    form.setOverlay(null);
  };
  return (
    <View style={fieldLayout.group}>
      <FieldLabel text={copy('Șantier')} />
      <Button
        accessibilityLabel={prompt}
        accessibilityValue={{ text: site?.name }}
        icon="location-outline"
        isDisabled={form.isLocked || sites.projects.length === 0}
        label={site ? site.name || copy('Șantier') : prompt}
        onPress={open}
        style={{ justifyContent: 'flex-start' }}
        variant="secondary"
      />
      {message && (
        <View accessibilityLiveRegion="polite" style={layout.row}>
          {isLoading && <ActivityIndicator color={TONES.blue.base} />}
          <FontScaleText style={[isLoading || sites.kind === 'ready' ? type.small : type.warning, layout.grow]}>
            {copy(message)}
          </FontScaleText>
        </View>
      )}
      {partialNote}
      {!isLoading && (!site || sites.partial) && (
        <TextLink label={copy('Vezi locațiile mele')} onPress={() => openScreen('/(tabs)/projects')} />
      )}
      <WorkerSheet
        dark
        onClose={() => form.setOverlay(null)}
        scrollable={sites.projects.length > 5}
        title={prompt}
        visible={form.overlay === 'sites'}
      >
        <View style={fieldLayout.group}>
          {sites.projects.map(({ id, name }) => (
            <ChoiceRow
              isChosen={id === siteId}
              key={id}
              kind="radio"
              label={name || copy('Șantier')}
              onPress={() => choose(id)}
            />
          ))}
          {partialNote}
        </View>
      </WorkerSheet>
    </View>
  );
}
