export interface MobileAgentWorker {
  companyId: string;
  workerId: string;
}

/** Whose an operation is. An outbox row belongs to company, worker and device: it outlives a sign-in. */
export interface MobileAgentScope extends MobileAgentWorker {
  deviceId: string;
  sessionGeneration: number;
}
