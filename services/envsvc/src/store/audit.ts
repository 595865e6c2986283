/** Who was given an environment, or told what it is for, and when. */
export interface EnvAuditRecord {
  at: string;
  action: 'env.type.change' | 'env.owner.backfill';
  vmId: string;
  appId: string | null;
  from: string | null;
  to: string | null;
  by: 'admin';
}
