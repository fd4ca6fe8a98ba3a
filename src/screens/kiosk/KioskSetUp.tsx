import { ActivityIndicator, Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { ScreenHeader } from '@/components/ScreenHeader';
import { CopyText, FontScaleText } from '@/components/text';
import { useProjects } from '@/hooks/sites/useProjects';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useMobileCopy } from '@/i18n';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { kioskStyles } from './styles';

interface KioskSetUpProps {
  onChoose: (project: BootstrapProject) => void;
  onBack: (() => void) | undefined;
}

export function KioskSetUp({ onChoose, onBack }: KioskSetUpProps) {
  const { copy } = useMobileCopy();
  const { projects, isLoading, error } = useProjects();
  const isOnline = usePhoneIsOnline() && !error;
  return (
    <>
      <ScreenHeader title={copy('Configurare Kiosk')} onBack={onBack} />
      <ScrollView contentContainerStyle={styles.content}>
        {isLoading && (
          <View style={layout.row}>
            {isOnline && <ActivityIndicator color={GN_ACCENTS.lime} />}
            <CopyText style={[type.muted, layout.grow]}>
              {isOnline ? 'Se încarcă proiectele disponibile...' : 'Proiectele nu pot fi citite acum.'}
            </CopyText>
          </View>
        )}
        {!isLoading && projects.length === 0 && (
          <View>
            <CopyText style={type.body}>Kiosk-ul nu are un proiect configurat.</CopyText>
            <CopyText style={type.muted}>Contactați administratorul pentru configurare.</CopyText>
          </View>
        )}
        {!isLoading && projects.length > 0 && (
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
