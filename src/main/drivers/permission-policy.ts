/*
 * Turns a request into a decision by the configured mode alone: Vantle Mode approves at once, any
 * other mode asks the user. The paths don't sway the verdict; they are resolved and handed on in
 * its scope.
 */
import { resolve } from 'node:path';
import { isVantleMode } from '../../lib/permission-level.ts';
import type {
  PermissionDecision, PermissionPolicyOptions, PermissionRisk, PermissionScope, PermissionVerdict, PolicyRequest,
} from '../../lib/types/permission.ts';

/** An approval outlives the card it was given on. */
export const DEFAULT_APPROVAL_TTL_MS = 604_800_000;

/** Decides whether what a harness asks for may pass without the user. Keeps nothing between requests. */
export class PermissionPolicy {
  private readonly options: PermissionPolicyOptions;
  private readonly now: () => number;

  constructor(options: PermissionPolicyOptions) {
    this.options = options;
    this.now = options.now ?? Date.now;
  }

  evaluate(request: PolicyRequest): PermissionDecision {
    const paths = [...(request.path === undefined ? [] : [request.path]), ...(request.paths ?? [])];
    // Relative paths count from the project root and absolute ones stay: under `/repo`, `../x`
    // becomes `/x`. Links are not followed.
    const scope = { projectRoot: this.options.projectRoot, paths: paths.map((path) => resolve(this.options.projectRoot, path)) };
    return isVantleMode(this.options.mode)
      ? this.createDecision('vantle_mode', true, 'Vantle Mode   the agent works on an external Vantle, so every operation is auto-approved.', 'medium', scope)
      : this.createDecision('ask', false, 'This needs your approval.', 'medium', scope);
  }

  private createDecision(
    decision: PermissionVerdict, approved: boolean, reason: string, risk: PermissionRisk, scope: PermissionScope,
  ): PermissionDecision {
    const facts = { decision, reason, risk, scope };
    if (decision !== 'ask') return { ...facts, approved, approval: { required: false }, ledger: { permission: '', ...facts } };
    // Counted from the moment of asking: with the default, a clock at 1,000 gives 604,801,000,
    // seven days later. A lifetime of 0 is kept, as only an absent one is replaced.
    const expiresAt = this.now() + (this.options.approvalTtlMs ?? DEFAULT_APPROVAL_TTL_MS);
    return { ...facts, approved, approval: { required: true, expiresAt }, ledger: { permission: '', ...facts, expiresAt } };
  }
}
