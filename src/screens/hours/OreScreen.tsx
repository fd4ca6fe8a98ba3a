/*
 * Draws the page of worked hours from one hook result. That result goes whole to the notice above
 * the list and to the body, so both speak of the same rows and the same loading state. A tap on a
 * row passes it to choose; the detail sheet and the dispute modal read chosenRow, and isDisputing
 * decides which of the two may be seen. The body picks a busy, offline or empty notice first and
 * comes to the pay cards and the list only when none of them applies.
 */
import { Fragment } from 'react';
import { View } from 'react-native';
import { BusyNotice, CentredNotice } from '@/components/hours/CentredNotice';
import { DayDisputeModal } from '@/components/hours/DayDisputeModal';
import { DoorRow } from '@/components/hours/DoorRow';
import { look } from '@/components/hours/look';
import { SalaryInkCard } from '@/components/hours/SalaryInkCard';
import { Page } from '@/components/Page';
import { type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useMobileCopy } from '@/i18n';
import { monthOfDay, noonOfDay } from '@/utils/calendarMonth';
import { formatMonth } from '@/utils/workerDate';
import { ComparisonCard } from './ComparisonCard';
import { EntryRow, PayrollDayRow } from './DayRows';
import { EntryDetailSheet } from './EntryDetailSheet';
import { hoursToSend } from './hoursRows';
import { type HoursHistory, useHoursHistory } from './useHoursHistory';

export function OreScreen() {
  return (
    <WorkerHistorySessionBoundary title="Ore">
      <OreHistory />
    </WorkerHistorySessionBoundary>
  );
}

/**
 * Kept apart from OreScreen so that the history hook runs inside the session boundary and not
 * beside it.
 */
function OreHistory() {
  const { copy } = useMobileCopy();
  const history = useHoursHistory();
  const { chosenRow, isDisputing, close } = history;
  // Undefined when no row is chosen and also for a row of payroll alone. In the second case the
  // sheet draws nothing, while the modal still gets its first date from dateKey, without a
  // project.
  const entry = chosenRow?.entry;
  return (
    <>
      <Page contentContainerStyle={look.column} testID="hours-screen" title={copy('Ore')}>
        <LocalHistoryNotice {...history} />
        <Body {...history} />
      </Page>
      <EntryDetailSheet entry={entry} onClose={close} onDispute={history.dispute} visible={!isDisputing} />
      <DayDisputeModal
        initialDate={(chosenRow && noonOfDay(chosenRow.dateKey)) || null}
        isOpen={isDisputing}
        onClose={close}
        projectId={entry?.projectId}
        projectName={entry?.projectName}
        visits={history.visits}
      />
    </>
  );
}

function LocalHistoryNotice({ localHistory: { available, state, coverage, isLoading, refresh } }: HoursHistory) {
  const { copy } = useMobileCopy();
  // Asked before isLoading, so the link to try again stays in place while a new attempt is
  // running.
  if (available && state === 'error') {
    return (
      <TextLink
        accessibilityLabel={copy('Istoricul de pe telefon nu poate fi citit. Reîncearcă')}
        label={copy('Istoric local indisponibil · Reîncearcă')}
        onPress={refresh}
      />
    );
  }
  // A partial history is mentioned only once loading has ended; before that the coverage may still
  // change.
  if (!available || coverage === 'complete' || isLoading) return null;
  return <CopyText style={type.small}>Istoric parțial · afișăm înregistrările încărcate.</CopyText>;
}

function Body(history: HoursHistory) {
  const { copy } = useMobileCopy();
  const { rows, state, pay, localHistory } = history;
  // Loading and offline take over the page only when there is nothing to list. With rows from the
  // phone, a missing network leaves the list in view.
  if (rows.length === 0 && state === 'loading') return <BusyNotice text={copy('Îți adunăm orele…')} />;
  if (rows.length === 0 && state === 'offline') {
    return (
      <CentredNotice
        body={copy('Orele primite de firmă apar când revine internetul.')}
        icon="cloud-offline-outline"
        title={copy('Nu ești conectat la internet acum.')}
      />
    );
  }
  // Unlike the two cases above, this one trusts the state alone and does not look at the rows.
  if (state === 'empty') {
    return (
      <CentredNotice
        body={copy(
          'După prima tură, fiecare zi lucrată apare aici: intrare, ieșire, durată și statusul aprobării — dovada muncii tale, mereu la îndemână.',
        )}
        icon="time-outline"
        title={copy('Încă nicio zi pontată')}
      />
    );
  }
  // Rows may still be empty here, so the card around them is left out then, while the link for
  // more phone records and the doors stay. Without pay both cards are dropped together, as the
  // comparison needs the month key that comes with it.
  return (
    <>
      {pay && <SalaryInkCard {...pay} spelledOut />}
      {pay && <ComparisonCard {...pay} toSend={hoursToSend(rows, pay.monthKey)} />}
      {history.lacksServer && <CopyText style={type.small}>Istoric server neactualizat</CopyText>}
      <CopyText accessibilityRole="header" style={[look.kicker, look.section]}>
        ZILELE TALE
      </CopyText>
      {rows.length > 0 && <Rows {...history} />}
      {localHistory.nextCursor !== null && (
        <TextLink
          accessibilityLabel={copy('Încarcă următoarele înregistrări de pe telefon')}
          isDisabled={localHistory.isLoading}
          label={copy(localHistory.isLoading ? 'Se încarcă…' : 'Mai multe înregistrări de pe telefon')}
          onPress={localHistory.loadMore}
        />
      )}
      <Doors />
    </>
  );
}

/**
 * Relies on the order of buildHoursRows, latest day first: a month's heading is found by comparing
 * a row with the one before it.
 */
function Rows({ rows, todayKey, choose }: HoursHistory) {
  return (
    <View style={[look.card, look.list]}>
      {rows.map((row, place) => {
        const month = monthOfDay(row.dateKey);
        // The first row is compared with today. With today 2026-06-15, a first row of 2026-06-11
        // gets no heading, and a following one of 2026-05-29 does, as "2026-05" sorts before
        // "2026-06". If the first row were already of May, the heading would stand at the very
        // top.
        const isOfEarlierMonth = month < monthOfDay(rows[place - 1]?.dateKey ?? todayKey);
        const common = { dateKey: row.dateKey, todayKey, onPress: () => choose(row) };
        return (
          <Fragment key={row.key}>
            {place > 0 && <View style={look.rule} />}
            {isOfEarlierMonth && (
              <FontScaleText accessibilityRole="header" style={[look.kicker, look.listRow]}>
                {formatMonth(month).toUpperCase()}
              </FontScaleText>
            )}
            {row.entry ? (
              <EntryRow {...common} entry={row.entry} />
            ) : (
              <PayrollDayRow {...common} payrollDay={row.payrollDay} />
            )}
          </Fragment>
        );
      })}
    </View>
  );
}

/**
 * Comes at the end of the full page; the busy, offline and empty notices return before it.
 */
function Doors() {
  const { copy } = useMobileCopy();
  return (
    <>
      <DoorRow
        accessibilityLabel={copy('Calendarul lunii — toate zilele colorate')}
        detail={copy('Toate zilele, colorate dintr-o privire')}
        icon="calendar-outline"
        route="/calendar"
        title={copy('Calendarul lunii')}
      />
      <DoorRow
        accessibilityLabel={copy('Ceva nu e corect la o zi? Vezi contestațiile')}
        icon="chatbox-ellipses-outline"
        route="/contestatii"
        title={copy('Ceva nu e corect la o zi? Vezi contestațiile tale')}
      />
      <DoorRow
        accessibilityLabel={copy('Cererile mele de concediu și absență')}
        icon="sunny-outline"
        route="/concedii"
        title={copy('Concedii și absențe')}
      />
    </>
  );
}
