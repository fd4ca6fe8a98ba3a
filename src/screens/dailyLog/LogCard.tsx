import { View } from 'react-native';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { RefusedChoices } from '@/components/RefusedChoices';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { WorkerDailyLog } from '@/services/fieldWork/workerDailyLogs';
import { INK_SURFACES, TONES, type ToneName } from '@/theme/ink';
import { formatWorkerTime } from '@/utils/workerDate';
import { spokenCard, statusTextOf, WEATHER } from './journalRules';

const STATUS_LOOK: Readonly<Record<string, { icon: IconName; tone: ToneName }>> = {
  accepted: { icon: 'checkmark-circle-outline', tone: 'green' },
  review: { icon: 'alert-circle-outline', tone: 'amber' },
  failed: { icon: 'alert-circle-outline', tone: 'amber' },
  refused: { icon: 'alert-circle-outline', tone: 'red' },
};
const ON_PHONE = { icon: 'phone-portrait-outline', tone: 'neutral' } as const;

const TEXTS = ['workDescription', 'notes', 'issues'] as const;

export function LogCard({ log, projectName }: { log: WorkerDailyLog; projectName: string }) {
  const { copy } = useMobileCopy();
  const { createdAt, date, weather, temperature, photos = [], syncState = '' } = log;
  const status = STATUS_LOOK[syncState] ?? ON_PHONE;
  const sky = WEATHER.find(({ value }) => value === weather);
  const { operationId } = log;
  const card = (
    <View accessible accessibilityLabel={spokenCard(log, projectName)} style={fieldLayout.card}>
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
        <Remark icon={status.icon} tone={status.tone} text={copy(statusTextOf(log))} />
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
  );
  if (syncState !== 'refused' || !operationId) return card;
  return (
    <View style={fieldLayout.group}>
      {card}
      <RefusedChoices id={operationId} what={log.workDescription ?? projectName} />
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
