/*
 * Lists the projects a kiosk can be set up for and hands the one pressed to the caller. The read
 * state from useProjects decides what stands under the header: a line for loading or failure, an
 * advice to call the administrator, or one row for each project. Nothing is stored here, so what a
 * choice changes is up to onChoose.
 */
import { ActivityIndicator, ScrollView, StyleSheet, View } from 'react-native';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { ScreenHeader } from '@/components/ScreenHeader';
import { CopyText, FontScaleText } from '@/components/text';
import { useProjects } from '@/hooks/sites/useProjects';
import { useMobileCopy } from '@/i18n';
import { isRead } from '@/services/foundation/readState';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { kioskStyles } from './styles';

interface KioskSetUpProps {
  /**
   * Gets the whole project as useProjects gave it, not just its id.
   */
  onChoose: (project: BootstrapProject) => void;
  /**
   * The key is required though its value may be undefined: a caller with nowhere to go back to has
   * to say so.
   */
  onBack: (() => void) | undefined;
}

export function KioskSetUp({ onChoose, onBack }: KioskSetUpProps) {
  const { copy } = useMobileCopy();
  const { projects, state } = useProjects();
  // Splits the states that isRead turns down: 'loading' gets the spinner and its text, any other
  // is told as projects that cannot be read now.
  const isLoading = state === 'loading';
  // The blocks test the state one by one, with no final else: a state that isRead accepts, other
  // than 'empty' and 'ready', would leave the header alone on the screen.
  return (
    <>
      <ScreenHeader title={copy('Configurare Kiosk')} onBack={onBack} />
      <ScrollView contentContainerStyle={styles.content}>
        {!isRead(state) && (
          <View style={layout.row}>
            {isLoading && <ActivityIndicator color={GN_ACCENTS.lime} />}
            <CopyText style={[type.muted, layout.grow]}>
              {isLoading ? 'Se încarcă proiectele disponibile...' : 'Proiectele nu pot fi citite acum.'}
            </CopyText>
          </View>
        )}
        {state === 'empty' && (
          <View>
            <CopyText style={type.body}>Kiosk-ul nu are un proiect configurat.</CopyText>
            <CopyText style={type.muted}>Contactați administratorul pentru configurare.</CopyText>
          </View>
        )}
        {state === 'ready' && (
          <>
            <CopyText style={type.muted}>Selectați un proiect pentru acest kiosk:</CopyText>
            {projects.map((project) => (
              <Pressable
                key={project._id}
                accessibilityRole="button"
                onPress={() => onChoose(project)}
                style={({ pressed }) => [kioskStyles.row, pressed && layout.pressed]}
              >
                <View style={layout.grow}>
                  <FontScaleText style={type.strong}>{project.name}</FontScaleText>
                  {!!project.address && <FontScaleText style={type.small}>{project.address}</FontScaleText>}
                </View>
                <Icon name="chevron-forward" size={20} color={INK_SURFACES.textMuted} />
              </Pressable>
            ))}
          </>
        )}
      </ScrollView>
    </>
  );
}

const styles = StyleSheet.create({ content: { gap: 12, padding: 16 } });
