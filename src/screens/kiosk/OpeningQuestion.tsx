/*
 * Asks the manager whether this phone shall become a kiosk, and tells what that means before the
 * answer. The caller passes the name of the site and takes over when another one is to be chosen.
 * Opening goes through noteKioskOpened, whose failure is told in an alert.
 */
import { ScrollView, StyleSheet } from 'react-native';
import { Button } from '@/components/Button';
import { TITLE_SCALE, type } from '@/components/pageStyles';
import { ScreenHeader } from '@/components/ScreenHeader';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { alertService } from '@/services/feedback/alertService';
import { noteKioskOpened } from '@/store/openKiosk';

/** An address leads here, and anybody can send one: the phone becomes a kiosk only when its manager says so. */
export function OpeningQuestion({ site, onChooseSite }: { site: string; onChooseSite(): void }) {
  const { copy } = useMobileCopy();
  // Success has no handler: this component neither navigates nor closes itself once the note is
  // made. A rejection must be caught here, as the button does not wait for the promise; the alert
  // is not awaited either, and the question can be answered again after it.
  const open = () =>
    noteKioskOpened().catch(
      () =>
        void alertService.show({
          title: 'Eroare',
          message: 'Chioșcul nu se poate deschide: memoria telefonului e plină. Șterge ceva și încearcă din nou.',
        }),
    );
  // The header gets no onBack, so what this screen itself offers is to open the kiosk or to choose
  // another site.
  return (
    <>
      <ScreenHeader title={copy('Deschizi chioșcul?')} />
      <ScrollView contentContainerStyle={styles.content}>
        <CopyText style={type.body}>
          Telefonul rămâne la poartă și oricine se poate ponta pe el. Până închizi chioșcul, contul tău nu poate fi
          folosit pe acest telefon.
        </CopyText>
        <CopyText style={type.body}>
          Telefonul nu te mai pontează singur: la venire și la plecare te pontezi și tu la chioșc.
        </CopyText>
        <CopyText style={type.muted}>
          Ca să ieși, apasă Înapoi și introdu PIN-ul tău de pontaj sau codul de deblocare al telefonului.
        </CopyText>
        {/* Read last: after a move it is still the old one, and everybody’s hours would go there. */}
        <FontScaleText maxFontSizeMultiplier={TITLE_SCALE} style={type.title}>
          {site}
        </FontScaleText>
        <Button label={copy('Deschide chioșcul')} onPress={open} />
        <Button variant="secondary" label={copy('Alege locul de muncă')} onPress={onChooseSite} />
      </ScrollView>
    </>
  );
}

const styles = StyleSheet.create({ content: { gap: 16, padding: 16 } });
