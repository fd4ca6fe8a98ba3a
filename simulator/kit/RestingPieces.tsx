/*
 * Gathers components from the unused folders into six sections and feeds them samples that include
 * awkward cases: an empty team, a target of zero, a worker without matching activity, a total
 * above its goal. The data sits at module level, so it stays the same object between renders.
 * Sections with something to step through keep one small state and a button that advances it.
 * Those whose pieces take a reduced motion flag ask the hook and pass the answer on.
 */
import { useState } from 'react';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { ActivityRecordingView, type ActivityUpdate } from '@/components/unused/ActivityRecordingView';
import { AnimatedPontajIcon, AnimatedTabIcon } from '@/components/unused/AnimatedTabIcon';
import { Card } from '@/components/unused/catalog/Card';
import { Chip } from '@/components/unused/catalog/Chip';
import { TomorrowHorizonCard } from '@/components/unused/catalog/TomorrowHorizonCard';
import { WeekBarsCard } from '@/components/unused/catalog/WeekBarsCard';
import { GreetingHeader, PageHeader } from '@/components/unused/classic/PageHeader';
import { ProgressBar, SimpleProgressBar } from '@/components/unused/classic/ProgressBar';
import { LiveBadge, SectionHeader } from '@/components/unused/classic/SectionHeader';
import { StatPill } from '@/components/unused/classic/StatPill';
import { FlipTimer } from '@/components/unused/FlipTimer';
import { GlassBackground, GlassmorphCard, GlassStatCard } from '@/components/unused/GlassmorphCard';
import { LottieAnimation } from '@/components/unused/LottieAnimation';
import { LiquidBackground } from '@/components/unused/liquid/LiquidBackground';
import { ProgressRing } from '@/components/unused/liquid/ProgressRing';
import { WaveFill } from '@/components/unused/liquid/WaveFill';
import { PhotoVerification } from '@/components/unused/PhotoVerification';
import { StatPodRow } from '@/components/unused/StatPod';
import { TaskList } from '@/components/unused/TaskCard';
import { TeamAvatars } from '@/components/unused/TeamAvatars';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { COLORS } from '@/theme';
import { INK_SURFACES, LIQUID, TONES } from '@/theme/ink';
import { Line, row, Section } from './Section';

/**
 * Stands in for press and camera callbacks, and also for the unsubscribe function that tell
 * returns.
 */
const nothing = () => undefined;

/** Pieces that no screen shows yet. */
export function RestingPieces() {
  return (
    <>
      <Headers />
      <People />
      <Glass />
      <Liquid />
      <Time />
      <Selfie />
    </>
  );
}

/**
 * The bars cover the ordinary case and both edges: 20 of 40 is half, 47.6 of 40 is 119 percent,
 * and 0 of 0 has no ratio at all, since plain division would give NaN.
 */
function Headers() {
  return (
    <Section id="headers" title="Titluri și bare">
      <PageHeader label="Ore" title="Săptămâna asta" subtitle="luni până vineri" rightElement={<LiveBadge />} />
      <GreetingHeader greeting="Bună dimineața" name="Andrei" />
      <SectionHeader
        title="Pe scurt"
        icon={<Icon name="stats-chart" size={14} color={INK_SURFACES.text} />}
        rightElement={<Line quiet says="detalii" />}
      />
      <div style={{ display: 'flex', gap: 10 }}>
        <StatPill value="38,5" label="ore" />
        <StatPill value={5} label="zile" variant="light" />
        <StatPill value={2} label="locuri" variant="accent" />
      </div>
      <ProgressBar showLabel color="success" current={20} target={40} />
      <SimpleProgressBar showLabel color="accent" current={47.6} target={40} size="lg" />
      <SimpleProgressBar showLabel color="info" current={0} target={0} size="sm" />
    </Section>
  );
}

/**
 * Only the title and the id are in every entry. The first task fills the optional fields, the last
 * has none of them, and the second title is long enough to test wrapping.
 */
const tasks = [
  { id: '1', title: 'Cofraj la stâlpii din axul B', priority: 'urgent', dueTime: '10:00', category: 'Structură' },
  { id: '2', title: 'Armătură la grinda de la etajul doi, partea dinspre stradă', priority: 'high' },
  { id: '3', title: 'Curățenie la scara principală', isCompleted: true },
  { id: '4', title: 'Transport dulapi' },
];

/**
 * Includes a single lowercase word and names with Romanian letters, which put the making of
 * initials to the test.
 */
const names = ['Ion Șerban', 'Maria Țurcanu', 'gheorghe', 'Dan Pop', 'Ana Ilie', 'Vasile Rusu', 'Andrei Popa'];
/**
 * The name is also the id, so names must not repeat. The current worker in People is found by the
 * same text, 'Andrei Popa'.
 */
const workers = names.map((name) => ({ id: name, name }));

/**
 * The worker id matches two of the three recording views in People; the third asks for 'alt
 * muncitor', so the update it receives belongs to somebody else.
 */
const activity: ActivityUpdate = {
  workerId: 'andrei',
  activityEmoji: '🔨',
  activityLabel: 'Lucru manual',
  confidence: 87,
  intensity: 'high',
  stepsSinceCheckin: 4120,
  location: { accuracy: 8.4 },
  isOnSite: true,
};

/**
 * Plays the part of a subscription: it hands over the sample at once, within the call itself, and
 * sends no more. The returned function has nothing to undo, but a subscriber can still call it
 * when it leaves.
 */
const tell = (listener: (update: ActivityUpdate) => void) => {
  listener(activity);
  return nothing;
};

function People() {
  return (
    <Section id="people" title="Echipa și munca">
      <TaskList tasks={tasks} onTaskPress={nothing} />
      <TeamAvatars workers={workers} currentWorkerId="Andrei Popa" onPress={nothing} />
      <TeamAvatars workers={[]} />
      <ActivityRecordingView workerId="andrei" subscribe={tell} />
      <ActivityRecordingView compact workerId="andrei" subscribe={tell} />
      <ActivityRecordingView workerId="alt muncitor" subscribe={tell} />
    </Section>
  );
}

/**
 * Values are numbers or ready text: '38,5' is a string because a number would not carry the
 * decimal comma. The middle entry leaves its colour out.
 */
const stats = [
  { value: 5, label: 'zile', color: TONES.green.base },
  { value: '38,5', label: 'ore' },
  { value: 2, label: 'locuri', color: TONES.amber.base },
];

function Glass() {
  // The button steps 0, 1, 2 and back to 0 through the remainder by three, so exactly one of the
  // three icons is focused. A fourth icon would need a larger divisor.
  const [tab, setTab] = useState(0);
  const icon = (name: 'home' | 'time' | 'person') => <Icon name={name} size={22} color={INK_SURFACES.text} />;
  return (
    <Section id="glass" title="Sticlă">
      <div style={{ display: 'flex', height: 300, borderRadius: 24, overflow: 'hidden' }}>
        <GlassBackground>
          <div style={{ display: 'grid', gap: 14, padding: 16 }}>
            <GlassStatCard tint="accent" label="Ore luna asta" value={168} trend="up" icon={icon('time')} />
            <GlassmorphCard gradientBorder pressable tint="accent">
              <Line says="O suprafață care cedează sub deget" />
            </GlassmorphCard>
          </div>
        </GlassBackground>
      </div>
      <StatPodRow stats={stats} />
      <div style={{ ...row, justifyContent: 'space-around', paddingTop: 40 }}>
        <AnimatedTabIcon icon={icon('home')} focused={tab === 0} />
        <AnimatedPontajIcon icon={icon('time')} focused={tab === 1} />
        <AnimatedTabIcon showGlow variant="center" icon={icon('person')} focused={tab === 2} />
        <Button size="sm" variant="secondary" label="Următorul" onPress={() => setTab((tab + 1) % 3)} />
      </div>
    </Section>
  );
}

/** A dot that swells and shrinks, as a design tool would export it. */
const blinking = {
  v: '5.7.0',
  fr: 30,
  ip: 0,
  op: 60,
  w: 60,
  h: 60,
  assets: [],
  layers: [
    {
      ty: 4,
      nm: 'dot',
      ip: 0,
      op: 60,
      st: 0,
      ks: {
        o: { a: 0, k: 100 },
        r: { a: 0, k: 0 },
        p: { a: 0, k: [30, 30, 0] },
        a: { a: 0, k: [0, 0, 0] },
        s: {
          a: 1,
          k: [
            { t: 0, s: [30, 30, 100], i: { x: [0.5], y: [1] }, o: { x: [0.5], y: [0] } },
            { t: 30, s: [100, 100, 100], i: { x: [0.5], y: [1] }, o: { x: [0.5], y: [0] } },
            { t: 60, s: [30, 30, 100] },
          ],
        },
      },
      shapes: [
        {
          ty: 'gr',
          it: [
            { ty: 'el', p: { a: 0, k: [0, 0] }, s: { a: 0, k: [56, 56] } },
            { ty: 'fl', c: { a: 0, k: [1, 1, 1, 1] }, o: { a: 0, k: 100 } },
            {
              ty: 'tr',
              p: { a: 0, k: [0, 0] },
              a: { a: 0, k: [0, 0] },
              s: { a: 0, k: [100, 100] },
              r: { a: 0, k: 0 },
              o: { a: 0, k: 100 },
            },
          ],
        },
      ],
    },
  ],
};
/**
 * The keypath must equal the name of the layer in the animation above, 'dot', or the filter finds
 * nothing to colour. The dot is drawn white there and grows from 30 to 100 percent and back over
 * 60 frames, two seconds at 30 a second. The first and last sizes agree, so the loop does not
 * jump.
 */
const green = [{ keypath: 'dot', color: TONES.green.base }];

function Liquid() {
  const reducedMotion = useReducedMotion();
  // Shared by the wave, the first ring and its label. From 0.6 a press gives just under 0.9, which
  // is not above the limit, so the next gives about 1.2 and shows 120%. After that it restarts at
  // 0.1 and goes through 0.4 and 0.7 to 1. Rounding in the label hides the binary remainders.
  const [part, setPart] = useState(0.6);
  return (
    <Section id="liquid" title="Lichid">
      <div style={{ position: 'relative', height: 140 }}>
        <LiquidBackground {...LIQUID.amberHero} borderRadius={24} />
      </div>
      <div style={{ position: 'relative', height: 140, borderRadius: 24, overflow: 'hidden' }}>
        <WaveFill color={TONES.blue.tint} progress={part} reducedMotion={reducedMotion} />
      </div>
      <div style={row}>
        <ProgressRing progress={part}>
          <Line says={`${Math.round(part * 100)}%`} />
        </ProgressRing>
        <ProgressRing progress={1} tone="green" />
        <LottieAnimation
          autoPlay
          loop
          source={blinking}
          colorFilters={green}
          staticFrame={50}
          width={60}
          height={60}
          testID="animation"
        />
        <Button size="sm" variant="secondary" label="Umple" onPress={() => setPart(part > 0.9 ? 0.1 : part + 0.3)} />
      </div>
    </Section>
  );
}

/**
 * Monday first, one entry a day. The sum is 40.5 and five entries are above zero; both figures are
 * written out by hand in week, and the sum again in the label in Time, so they must change
 * together.
 */
const hours = [8, 9.5, 12, 7, 4, 0, 0];
/**
 * Each day is derived from its place in the list. Place 0 gives day 02 and 'L', place 4 is today,
 * and places 5 and 6 are the weekend. The zero before the day number is fixed text, which works
 * because seven entries end at 08.
 */
const week = {
  totalHours: 40.5,
  workedDays: 5,
  hasDailyBreakdown: true,
  hoursCompleteness: 'complete' as const,
  interruptedDateKeys: [],
  days: hours.map((worked, place) => ({
    dateKey: `2026-03-0${place + 2}`,
    dayName: 'LMMJVSD'.charAt(place),
    hours: worked,
    isToday: place === 4,
    isWeekend: place > 4,
  })),
};

const leave = { title: 'Concediu de odihnă', days: '5 zile, din 6 iulie' };

function Time() {
  const reducedMotion = useReducedMotion();
  // Both timers get the same text, so a press takes them together from 08:15:42 to 08:15:43. Only
  // the last digit differs, which shows whether the others keep still.
  const [seconds, setSeconds] = useState(42);
  return (
    <Section id="time" title="Timp">
      <WeekBarsCard dark weekStats={week} totalLabel="40 h 30 min" reducedMotion={reducedMotion} onPress={nothing} />
      <TomorrowHorizonCard siteName="Șantier Nord" startTime="07:00" endTime="15:30" reducedMotion={reducedMotion} />
      <FlipTimer time={`08:15:${seconds}`} color={INK_SURFACES.text} label="În tură" />
      <FlipTimer time={`08:15:${seconds}`} color={COLORS.yellow} size="medium" />
      <Button size="sm" variant="secondary" label="+ 1 s" onPress={() => setSeconds(seconds + 1)} />
      <Card>
        <Card.Header>
          <Card.Title>{leave.title}</Card.Title>
          <Card.Description>{leave.days}</Card.Description>
        </Card.Header>
        <Card.Footer>
          <Chip label="Aprobat" color="success" />
          <Chip label="2026" variant="outline" size="sm" />
        </Card.Footer>
      </Card>
    </Section>
  );
}

/**
 * The fixed height gives the camera view a bounded flex parent to fill, and whatever it captures
 * is dropped by the empty callback.
 */
function Selfie() {
  return (
    <Section id="selfie" title="Fotografie">
      <div style={{ display: 'flex', height: 780, borderRadius: 24, overflow: 'hidden' }}>
        <PhotoVerification onCapture={nothing} onCancel={nothing} onSkip={nothing} />
      </div>
    </Section>
  );
}
