/*
 * Shows one journal entry as a card: site and time, weather, texts, sending status, photos and
 * problems. The icon and words of the status come from statusOf, and a screen reader hears the
 * single sentence built by spokenCard. An entry that was refused also shows the reason, and below
 * it the choices for its operation.
 */
import { View } from 'react-native';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { choicesOf, RefusedChoices } from '@/components/RefusedChoices';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { WorkerDailyLog } from '@/services/fieldWork/workerDailyLogs';
import { INK_SURFACES, TONES, type ToneName } from '@/theme/ink';
import { formatWorkerTime } from '@/utils/workerDate';
import { spokenCard, statusOf, WEATHER } from './journalRules';

/**
 * The order in which the texts stand on the card; those that are missing or empty are skipped.
 */
const TEXTS = ['workDescription', 'notes', 'issues'] as const;

export function LogCard({ log, projectName }: { log: WorkerDailyLog; projectName: string }) {
  const { copy } = useMobileCopy();
  // An entry may come without photos; the default lets the length be read below.
  const { operationId, createdAt, date, weather, temperature, photos = [] } = log;
  const status = statusOf(log);
  // Undefined for a weather that the list does not know; the card then shows a plain cloud.
  const sky = WEATHER.find(({ value }) => value === weather);
  // The choices for a refused entry stand outside the accessible view. That view is one element to
  // a screen reader, so buttons inside it could not be reached one by one. They need an
  // operationId as well as a refusal, since choicesOf works from that id. The temperature is
  // compared with undefined, so 0 is still shown as "0°". A createdAt that is missing or 0 gives
  // way to the entry's date.
  return (
    <View style={fieldLayout.card}>
      <View accessible accessibilityLabel={spokenCard(log, projectName)} style={fieldLayout.group}>
        <View style={layout.row}>
          <Icon name="document-text-outline" size={20} color={INK_SURFACES.textMuted} />
          <Remark icon="location-outline" text={projectName} isLong />
          <FontScaleText style={type.small}>{formatWorkerTime(createdAt || date)}</FontScaleText>
        </View>
        {!!weather && (
          <Remark icon={sky?.icon ?? 'cloud-outline'} text={temperature === undefined ? '' : `${temperature}°`} />
        )}
        {TEXTS.filter((name) => log[name]).map((name) => (
          <FontScaleText key={name} style={type.body}>
            {log[name]}
          </FontScaleText>
        ))}
        <View accessibilityLiveRegion="polite">
          <Remark icon={status.icon} tone={status.tone} text={copy(status.text)} />
          {!!log.refusal && <FontScaleText style={type.small}>{log.refusal}</FontScaleText>}
        </View>
        {(photos.length > 0 || !!log.issues) && (
          <View style={fieldLayout.pair}>
            {photos.length > 0 && (
              <Remark icon="camera-outline" text={`${photos.length} ${copy(photos.length === 1 ? 'poză' : 'poze')}`} />
            )}
            {!!log.issues && <Remark icon="warning-outline" tone="amber" text={copy('Problemă notată')} />}
          </View>
        )}
      </View>
      {log.refusal && operationId && (
        <RefusedChoices what={log.workDescription ?? projectName} {...choicesOf(operationId)} />
      )}
    </View>
  );
}

interface RemarkProps {
  icon: IconName;
  text: string;
  tone?: ToneName;
  /** Takes the room of its row, and is cut there. */
  isLong?: boolean;
}

/**
 * A small icon with text in one tone. With isLong it grows to fill its row and is cut to one line,
 * which keeps the time beside a long site name in view; otherwise the text wraps.
 */
function Remark({ icon, text, tone = 'neutral', isLong = false }: RemarkProps) {
  const color = TONES[tone].base;
  return (
    <View style={[layout.row, { gap: 6 }, isLong && layout.grow]}>
      <Icon name={icon} size={16} color={color} />
      <FontScaleText numberOfLines={isLong ? 1 : undefined} style={[type.small, { flexShrink: 1, color }]}>
        {text}
      </FontScaleText>
    </View>
  );
}
