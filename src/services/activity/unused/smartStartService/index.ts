/*
 * Weighs schedule, position and Wi-Fi to say whether a check-in fits now, and separately senses
 * movement through the accelerometer. Schedule and sites must be supplied first: the schedule is
 * loaded or set, the sites are only set. A decision passes through working hours, location status
 * and position in that order, and turns to Wi-Fi only when no position can be had. Movement
 * readings collect in a sliding window and do not enter the decision.
 */
import type { WorkSite } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import { location, type Position } from '#platform/location';
import { motion, type SensorSubscription } from '#platform/motion';
import { network } from '#platform/network';
import { permissions } from '#platform/permissions';
import { safeJsonParse } from '@/services/attendanceMode/mobileConfigService';
import { haversineDistance } from '@/utils/geoUtils';
import { phoneTime } from '@/utils/time';
import { lengthOf, populationVariance } from '../../signal';
import { isWorkTime, replaceMorningReminders, type SmartStartSchedule } from './schedule';

export type { SmartStartSchedule };

export type SmartStartSite = Pick<WorkSite, 'id' | 'name' | 'latitude' | 'longitude'> & { radius: number };

export interface LocationStatus {
  gpsEnabled: boolean;
  hasPermission: boolean;
  accuracy: 'high' | 'low' | 'none';
}

export interface WorkSiteWiFiMatch {
  connected: boolean;
  siteId?: string;
  siteName?: string;
}

/**
 * The site fields are filled only when shouldCheckIn is true, and location only for the method
 * gps. In a refusal, confidence refers to the refusal itself.
 */
export interface CheckInDecision {
  shouldCheckIn: boolean;
  confidence: 'high' | 'medium';
  method: 'gps' | 'wifi' | 'manual';
  reason: string;
  siteId?: string;
  siteName?: string;
  location?: { latitude: number; longitude: number; accuracy: number };
}

const SCHEDULE_KEY = '@worker_schedule';
const READING_EVERY_MS = 500;
const ACTIVITY_WINDOW_MS = 180_000;
const ACTIVITY_VARIANCE_THRESHOLD = 0.05;
const LEAST_READINGS = 10;
/**
 * The larger of the two limits applies: a site with a radius of 100 m reaches 200 m, one of 300 m
 * reaches 450 m.
 */
const WIFI_REACH = { radii: 1.5, leastM: 200 };
/**
 * Marks Wi-Fi that could not be tied to a site because GPS is off. makeCheckInDecision must
 * compare against it, or it would offer a check-in at a site that does not exist.
 */
const UNKNOWN_SITE = 'unknown';

function refusal(method: CheckInDecision['method'], reason: string): CheckInDecision {
  return { shouldCheckIn: false, confidence: 'high', method, reason };
}

/** Whether a check-in would fit now, and by what means. It records none. */
export class SmartStartService {
  private schedule: SmartStartSchedule | null = null;
  private workSites: readonly SmartStartSite[] = [];
  private readings: { magnitude: number; timestamp: number }[] = [];
  private subscription: SensorSubscription | null = null;

  async initialize(): Promise<void> {
    await this.loadSchedule();
    await this.initializeAccelerometer();
  }

  async initializeAccelerometer(): Promise<void> {
    try {
      if (await motion.isAvailable('accelerometer')) this.startAccelerometerMonitoring();
    } catch {
      // Without readings no morning activity is ever found.
    }
  }

  startAccelerometerMonitoring(): void {
    // Drops any earlier subscription first; otherwise a second start would record each movement
    // twice and leave a listener that nothing can remove.
    this.stopAccelerometerMonitoring();
    this.subscription = motion.subscribe('accelerometer', READING_EVERY_MS, (reading) => {
      const now = phoneTime.now();
      this.readings.push({ magnitude: lengthOf(reading), timestamp: now });
      // The reading just added is newer than the limit, so the loop stops at it at the latest and
      // the array is never empty here. At one reading every 500 ms the window holds about 360.
      while (this.readings[0]!.timestamp <= now - ACTIVITY_WINDOW_MS) this.readings.shift();
    });
  }

  /**
   * The readings stay, so detectMorningActivity goes on judging the last window after a stop.
   */
  stopAccelerometerMonitoring(): void {
    this.subscription?.remove();
    this.subscription = null;
  }

  async setSchedule(schedule: SmartStartSchedule): Promise<void> {
    // Takes effect in memory before it is stored. If storing fails, the error reaches the caller
    // and the reminders are not replaced.
    this.schedule = schedule;
    await keyValue.setItem(SCHEDULE_KEY, JSON.stringify(schedule));
    await this.scheduleMorningReminders();
  }

  async loadSchedule(): Promise<void> {
    // A failed read is treated like an empty store: the schedule already in memory remains.
    const text = await keyValue.getItem(SCHEDULE_KEY).catch(() => null);
    if (text) this.schedule = safeJsonParse<SmartStartSchedule | null>(text, null, 'smartStart.loadSchedule');
  }

  getSchedule(): SmartStartSchedule | null {
    return this.schedule;
  }

  /**
   * Order matters where sites overlap, because both searches take the first site that fits and not
   * the nearest.
   */
  setWorkSites(sites: readonly SmartStartSite[]): void {
    this.workSites = sites;
  }

  getWorkSites(): readonly SmartStartSite[] {
    return this.workSites;
  }

  async scheduleMorningReminders(): Promise<void> {
    // Without a schedule, reminders posted earlier are left standing. A failure to replace them is
    // swallowed.
    if (this.schedule) await replaceMorningReminders(this.schedule).catch(() => undefined);
  }

  async checkLocationStatus(): Promise<LocationStatus> {
    const hasPermission = (await permissions.get('locationForeground')).status === 'granted';
    // Providers are asked only once permission is granted. A refusal or a failed query both end as
    // GPS off with accuracy none.
    const providers = hasPermission ? await location.providers().catch(() => null) : null;
    if (providers?.gpsAvailable) return { gpsEnabled: true, hasPermission, accuracy: 'high' };
    return { gpsEnabled: false, hasPermission, accuracy: providers?.networkAvailable ? 'low' : 'none' };
  }

  /** Any Wi-Fi near a site counts: which network it is, is not looked at. */
  async checkWorkSiteWiFi(): Promise<WorkSiteWiFiMatch> {
    try {
      const { isConnected, type } = await network.fetch();
      if (!isConnected || type !== 'wifi') return { connected: false };
      const { gpsEnabled } = await this.checkLocationStatus();
      if (!gpsEnabled) return { connected: true, siteId: UNKNOWN_SITE, siteName: 'Unknown (no GPS)' };
      const position = await location.current({ accuracy: 'balanced' });
      // The reach is wider than the site's own radius, which is why a match here leads only to
      // medium confidence.
      const site = this.workSites.find(
        (one) => haversineDistance(position, one) <= Math.max(WIFI_REACH.radii * one.radius, WIFI_REACH.leastM),
      );
      return site ? { connected: true, siteId: site.id, siteName: site.name } : { connected: false };
    } catch {
      return { connected: false };
    }
  }

  detectMorningActivity(): boolean {
    // At 500 ms apart, ten readings take about five seconds; fewer are too few to judge by.
    return (
      this.readings.length >= LEAST_READINGS && this.calculateAccelerometerVariance() > ACTIVITY_VARIANCE_THRESHOLD
    );
  }

  calculateAccelerometerVariance(): number {
    // Uses the length of each reading, so the way the phone lies does not matter: at rest the
    // length is steady and the variance close to 0. Lengths split evenly between 0.7 and 1.3 give
    // 0.09, which is above the threshold.
    return populationVariance(this.readings.map(({ magnitude }) => magnitude));
  }

  async makeCheckInDecision(): Promise<CheckInDecision> {
    if (!this.isWorkTime()) return refusal('manual', 'Nu este încă ora de muncă');
    const byHand = refusal('manual', 'Folosește check-in manual');
    // With GPS off the answer is manual at once, so the Wi-Fi check below is reached only when GPS
    // is on but gave no position.
    if (!(await this.checkLocationStatus()).gpsEnabled) return byHand;
    const position = await location.current({ accuracy: 'balanced' }).catch(() => null);
    // A known position settles the matter either way. Outside all sites the answer is a refusal,
    // and the wider Wi-Fi reach is not tried.
    if (position) return this.decideAt(position);
    // Asks for a position once more on its own; if that fails too, no site is returned and the
    // worker is sent to manual check-in.
    const { siteId, siteName } = await this.checkWorkSiteWiFi();
    if (!siteId || siteId === UNKNOWN_SITE) return byHand;
    return {
      shouldCheckIn: true,
      confidence: 'medium',
      method: 'wifi',
      reason: `Conectat la WiFi lângă ${siteName}`,
      siteId,
      siteName,
    };
  }

  isWorkTime(): boolean {
    return isWorkTime(this.schedule, new Date(phoneTime.now()));
  }

  private decideAt(position: Position): CheckInDecision {
    // The edge of the radius counts as inside. The accuracy of the fix is passed on in the answer
    // but does not affect the choice.
    const site = this.workSites.find((one) => haversineDistance(position, one) <= one.radius);
    if (!site) return refusal('gps', 'Nu ești în zona niciunui proiect');
    return {
      shouldCheckIn: true,
      confidence: 'high',
      method: 'gps',
      reason: `La ${Math.round(haversineDistance(position, site))}m de ${site.name}`,
      siteId: site.id,
      siteName: site.name,
      location: { latitude: position.latitude, longitude: position.longitude, accuracy: position.accuracy ?? 0 },
    };
  }
}

export const smartStartService = new SmartStartService();
