export type Role = 'muncitor' | 'sef_santier' | 'manager';

export type AttendanceMode = 'full_auto' | 'scheduled_auto' | 'semi_auto' | 'manual' | 'supervisor_approval';

/** What the office may ask of one worker; left out, it asks nothing. */
export interface AttendanceRules {
  canSelfClock?: boolean;
  requirePhoto?: boolean;
}

export type NoticeChoice = 'personal_phone' | 'work_phone' | 'no_app';

export interface VersionGate {
  upgradeRequired: boolean;
  minimumVersion?: string;
  message?: string;
}

export interface Location {
  lat: number;
  lng: number;
  radius: number;
  geofenceType: 'circle' | 'polygon';
  polygon?: { lat: number; lng: number }[];
  wakeCircle?: { lat: number; lng: number; radius: number };
}

export interface NoticeSection {
  id: string;
  title: string;
  paragraphs: string[];
  rows?: string[][];
  bullets?: string[];
}

export interface TimeEntry {
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  /** Midnight, in Romania, of the day of the check-in. */
  date: number;
  checkIn: number;
  checkOut?: number;
  hoursWorked?: number;
  operationalState: 'active' | 'interrupted' | 'closed';
  status: 'active' | 'completed';
  source: string;
  location?: string;
  locationCheckOut?: string;
  notes?: string;
  checkInOperationId: string;
  checkOutOperationId?: string;
  interruptionOperationId?: string;
  interruptedAt?: number;
  interruptionReason?: string;
  mobileSessionId?: string;
  mobileSegmentId?: string;
  payrollStatus:
    | 'none'
    | 'eligible'
    | 'approved'
    | 'rejected'
    | 'blocked_review'
    | 'locked_paid'
    | 'shadowed_by_canonical';
  /** By a person: its hours stand until a person decides otherwise. */
  isDecided?: true;
  /** On the site, before a departure that nothing proves. */
  lastSeenAt?: number;
  approvedAt?: number;
  rejectedAt?: number;
  /** Taken off the hours already. */
  breakMinutes?: number;
  /** Above 0 once the office has changed the times. */
  sourceCorrectionRevision?: number;
  /** Grows with every change of the worker's entries; the change feed is read by it. */
  officialAttendanceChangeSeq: number;
  /** The office took the entry back; only the change feed still tells of it. */
  withdrawn?: { replacementEntryId: string | null };
}

export interface AttendanceOperation {
  operationId: string;
  idempotencyKey: string;
  companyId: string;
  workerId: string;
  projectId?: string;
  eventType: string;
  mobileSessionId: string;
  mobileSegmentId?: string;
  sessionGeneration?: number;
  transitionSeq: number;
  payloadHash: string;
  payload: Record<string, unknown>;
  serverEntryId?: string;
}

export type ReviewDecision = 'keep_official' | 'adopt_phone' | 'explicit_correction' | 'integrity_review';

export interface ReviewResolution {
  schemaVersion: 1;
  status: 'resolved_by_review';
  revision: number;
  resolvedAt: number;
  originalOperationFingerprint: string;
  operationApplied: boolean;
  commandReceiptId: string;
  actorId: string;
  targetFingerprint: string;
  reason: string;
  decision: ReviewDecision;
}

export interface OfWorker {
  companyId: string;
  workerId: string;
}

/** How the firm's phones sense motion; what it leaves out, the phone decides. */
export interface ActivitySettings {
  activityMlEnabled?: boolean;
  activityMlShadowMode?: boolean;
  activityMlConfidenceThreshold?: number;
  sensorSampleRateHz?: number;
}

export interface Tables {
  companies: {
    name: string;
    /** Without it the plain tracking consent applies. */
    usesWorkerNotice: boolean;
    versionGate: VersionGate | null;
    /** Whoever is back on his site by then was at lunch. The published hours outlast the shift by 45 minutes, so less. */
    lunchReturnGraceMinutes?: number;
    /** How long a visit may last, where the firm has a limit of its own. */
    maxShiftDurationMs?: number;
    activitySettings?: ActivitySettings;
  };
  workers: {
    companyId: string;
    name: string;
    role: Role;
    email?: string;
    phone?: string;
    hourlyRate: number;
    isActive: boolean;
    attendanceMode: AttendanceMode;
    attendanceRules?: AttendanceRules;
  };
  projects: {
    companyId: string;
    name: string;
    clientName: string;
    address: string;
    status: string;
    progress: number;
    budget: number;
    spent: number;
    geofenceEnabled: boolean;
    autoCheckInMode: 'all' | 'none' | 'specific';
    allowedWorkerIds?: string[];
    location: Location;
  };
  /** A worker's place in the published schedule: also what assigns the worker to the project. */
  assignments: OfWorker & {
    projectId: string;
    /** 0 for Sunday to 6 for Saturday. */
    weekdays: number[];
    startTime: string;
    endTime: string;
    /** On which the office has cancelled the shift. */
    cancelledDays?: string[];
  };

  /** Where a worker was assigned before the office took him off the site. */
  formerAssignments: OfWorker & { projectId: string; until: number };

  sessions: OfWorker & {
    /** Newest first. Earlier ones still count: the answer that carried the newest may have been lost. */
    tokenHashes: string[];
    tokenIssuedAt: number;
    /** When the phone of a dismissed worker first asked again. */
    heardSinceDismissal?: number;
    deviceId: string | null;
    expiresAt: number;
    state: 'active' | 'revoked' | 'superseded';
  };
  signInLinks: {
    workerId: string;
    tokenHash: string;
    expiresAt: number;
    usedAt: number | null;
    /** The session that it began. */
    sessionId?: string;
  };
  officeAccounts: {
    email: string;
    workerId: string;
    passwordSalt: string;
    passwordHash: string;
    recentFailures: number[];
  };

  consents: OfWorker & { state: 'accepted' | 'declined' | 'withdrawn'; policyDocHash?: string; recordedAt: number };
  notices: {
    companyId: string;
    version: number;
    title: string;
    sections: NoticeSection[];
    textSha256: string;
    inForceFrom: number;
  };
  noticeAcknowledgments: OfWorker & {
    noticeId: string;
    choice: NoticeChoice;
    phoneAccessConsent: boolean;
    comment?: string;
    signatureSvg: string;
    signatureKey: string;
    recordedAt: number;
  };
  noticeComments: OfWorker & { text: string; recordedAt: number };

  timeEntries: TimeEntry;
  heartbeats: { entryId: string; at: number };
  attendanceReceipts: OfWorker & {
    operation: AttendanceOperation;
    operationFingerprint: string;
    status: 'applied' | 'needs_review';
    acceptedAt: number;
    serverEntryId?: string;
    errorCode?: string;
    errorMessage?: string;
    reviewResolution?: ReviewResolution;
  };
  dutyContinuations: OfWorker & {
    operationId: string;
    dutyId: string;
    projectId: string;
    startTsUtc: number;
    endTsUtc: number;
  };

  dailyLogs: OfWorker & {
    operationId: string;
    projectId: string;
    date: number | string;
    createdAt: number;
    weather?: string;
    temperature?: number | string;
    workDescription?: string;
    issues?: string;
    notes?: string;
  };
  announcements: { companyId: string; title: string; body: string };
  announcementReads: OfWorker & { announcementId: string };
  expiringDocuments: OfWorker & { title: string; source: string; status: 'expiring' | 'expired' };
  pushTokens: OfWorker & { token: string; platform: string };

  /** Answers already given, by function and key, so that a repeat changes nothing. */
  givenAnswers: { functionName: string; key: string; workerId: string; value: unknown };
  /** A client sends its unanswered mutations again after a lost connection. */
  clientRequests: { client: string; requestId: number; value: unknown };
}
