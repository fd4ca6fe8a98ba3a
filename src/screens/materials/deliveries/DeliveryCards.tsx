/*
 * Draws the cards for goods on their way to a site or delivered there: transfers, purchase orders
 * and delivered requests. Each of the three exported cards turns its own record into a title, a
 * few facts and uniform goods lines, and leaves the drawing to DeliveryCard. They keep no state; a
 * press goes to the caller, who opens whatever confirms the receipt.
 */
import type { ReactNode } from 'react';
import { View } from 'react-native';
import Svg, { Circle, Path } from 'react-native-svg';
import { Button } from '@/components/Button';
import { fieldLayout } from '@/components/fieldWork/pieces';
import { decorative, Icon, type IconName } from '@/components/Icon';
import { materialSheetStyles as styles } from '@/components/materials/materialSheetStyles';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { milliWords, orderLines, toMilli, transferLines } from '@/services/materials/deliveries/receiptLines';
import type {
  SiteDeliveredRequest,
  SitePurchaseOrder,
  SiteTransfer,
} from '@/services/materials/deliveries/siteDeliveries';
import { INK_SURFACES } from '@/theme/ink';
import { formatWorkerDate } from '@/utils/workerDate';

/**
 * Limits the lines of orders and delivered requests; a transfer shows all that transferLines
 * returns. The lines beyond it are left out without a word on the card.
 */
const SHOWN_LINES = 5;
const SHORT_DAY = { day: 'numeric', month: 'short' } as const;

/**
 * The common shape of a line, whatever record it comes from. milli is the amount in the unit that
 * milliWords expects, so a plain quantity has to pass through toMilli first.
 */
interface GoodsLine {
  id: string;
  materialName: string;
  unit: string;
  milli: number;
}

/**
 * Shared by the font icons and the drawn truck, so that both have the same size and colour.
 */
const ICON = { size: 22, color: INK_SURFACES.textMuted };

/** The icon font has none. */
const Truck = () => (
  <Svg
    {...decorative}
    width={ICON.size}
    height={ICON.size}
    viewBox="0 0 24 24"
    fill="none"
    stroke={ICON.color}
    strokeWidth={1.5}
    strokeLinejoin="round"
  >
    <Path d="M4.5 17H2V6h12v11H9.5M14 10h4l4 4v3h-1.5M15.5 17H14" />
    <Circle cx={7} cy={17} r={2.5} />
    <Circle cx={18} cy={17} r={2.5} />
  </Svg>
);

interface DeliveryCardProps {
  /**
   * 'truck' is no name in the icon font; DeliveryCard catches it and draws the Truck above.
   */
  icon: IconName | 'truck';
  title: string;
  /**
   * May hold false, undefined or an empty string, so that callers can write a condition in place
   * and need not build the list step by step.
   */
  facts: readonly (string | false | undefined)[];
  lines: readonly GoodsLine[];
  /** What can be done about it. */
  children: ReactNode;
}

/**
 * The frame that the three cards share. Lines are keyed by id, which must therefore be unique
 * within one card.
 */
function DeliveryCard({ icon, title, facts, lines, children }: DeliveryCardProps) {
  const { locale } = useMobileCopy();
  // ['De la depozit', false] becomes 'De la depozit' with no separator after it. If nothing is
  // left this is an empty string, and the !! below turns it into false, since a bare string has no
  // place directly inside a View.
  const told = facts.filter(Boolean).join(' · ');
  return (
    <View style={fieldLayout.card}>
      <View style={layout.row}>
        {icon === 'truck' ? <Truck /> : <Icon name={icon} {...ICON} />}
        <FontScaleText style={[type.strong, layout.grow]}>{title}</FontScaleText>
      </View>
      {!!told && <FontScaleText style={type.small}>{told}</FontScaleText>}
      {lines.map(({ id, materialName, unit, milli }) => (
        <View key={id} style={layout.row}>
          <FontScaleText style={[type.body, layout.grow]}>{materialName}</FontScaleText>
          <FontScaleText style={type.strong}>{milliWords(milli, unit, locale)}</FontScaleText>
        </View>
      ))}
      {children}
    </View>
  );
}

/**
 * Whoever sent the transfer gets a hint in place of the button, because somebody else has to
 * confirm it. The amounts are what is left to receive, so a transfer received in part shows the
 * rest and not what was sent at first. An empty site or source name falls back to a general word,
 * as || also catches the empty string.
 */
export function TransferCard({ transfer, onReceive }: { transfer: SiteTransfer; onReceive(): void }) {
  const { copy } = useMobileCopy();
  const { projectName, sourceName, state, sentByMe } = transfer;
  return (
    <DeliveryCard
      icon="truck"
      title={copy('Vine spre {{site}}', { site: projectName || copy('șantier') })}
      facts={[
        copy('De la {{source}}', { source: sourceName || copy('depozit') }),
        state === 'partially_received' && copy('primit în parte'),
      ]}
      lines={transferLines(transfer).map((line) => ({ ...line, milli: line.leftMilli }))}
    >
      {sentByMe ? (
        <CopyText style={styles.hint}>Tu l-ai trimis; primirea o confirmă altcineva de pe șantier.</CopyText>
      ) : (
        <Button
          variant="secondary"
          label={copy('Am primit')}
          accessibilityLabel={copy('Am primit materialul')}
          onPress={onReceive}
        />
      )}
    </DeliveryCard>
  );
}

/**
 * Shows what is still to come of each line, not what was ordered. The day is compared with
 * undefined and not merely tested for truth, so that a timestamp of 0 would still be told. The
 * supplier is repeated in the accessibility label, since several cards may carry the same visible
 * 'Am primit'.
 */
export function OrderCard({ order, onReceive }: { order: SitePurchaseOrder; onReceive(): void }) {
  const { copy, locale } = useMobileCopy();
  const { supplier, orderNumber, requestNumber, projectName, expectedAt } = order;
  return (
    <DeliveryCard
      icon="cube-outline"
      title={copy('De la {{supplier}} · {{number}}', { supplier, number: orderNumber })}
      facts={[
        requestNumber && copy('pentru cererea {{number}}', { number: requestNumber }),
        projectName,
        expectedAt !== undefined && copy('vine {{day}}', { day: formatWorkerDate(expectedAt, SHORT_DAY, locale) }),
      ]}
      lines={orderLines(order)
        .slice(0, SHOWN_LINES)
        .map((line) => ({ ...line, milli: line.leftMilli }))}
    >
      <Button
        variant="secondary"
        label={copy('Am primit')}
        accessibilityLabel={copy('Am primit comanda de la {{supplier}}', { supplier })}
        onPress={onReceive}
      />
    </DeliveryCard>
  );
}

/**
 * The amount is what was delivered, and what was asked for only where no delivered quantity is
 * given: asked 10 and delivered 8 shows 8, delivered undefined shows 10. A delivered 0 stays 0,
 * which || in place of ?? would turn into 10.
 */
export function DeliveredRequestCard({ request, onConfirm }: { request: SiteDeliveredRequest; onConfirm(): void }) {
  const { copy } = useMobileCopy();
  const { mine, requestNumber: number, requestedByName: name, projectName, items } = request;
  return (
    <DeliveryCard
      icon="checkmark-done-outline"
      title={copy(mine ? 'Cererea ta {{number}} a ajuns' : 'Cererea {{number}} a fost livrată', { number })}
      facts={[name && copy('Cerută de {{name}}', { name }), projectName]}
      lines={items.slice(0, SHOWN_LINES).map(({ itemId, materialName, unit, quantityDelivered, quantity }) => ({
        id: itemId,
        materialName,
        unit,
        milli: toMilli(quantityDelivered ?? quantity),
      }))}
    >
      <Button variant="secondary" label={copy('Confirmă primirea')} onPress={onConfirm} />
    </DeliveryCard>
  );
}
