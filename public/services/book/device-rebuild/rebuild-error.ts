import { CodedError } from '../../../../packages/shared/coded-error.ts';

/** One kind of record of which this device holds others than the server. */
export interface ManifestMismatch {
  /** Which of the device's lists differs. */
  readonly where: string;
  readonly entity: string;
  readonly server: number;
  readonly device: number;
}

/** One account that has another balance here than on the server, in minor units. */
export interface BalanceMismatch {
  /** Its code, or its id where only this device has it. */
  readonly account: string;
  readonly device: string;
  readonly server: string;
}

/** Why a rebuild stopped, in a sentence for the person. */
export class RebuildError extends CodedError {
  readonly mismatches: readonly (ManifestMismatch | BalanceMismatch)[];

  constructor(message: string, code = 'REBUILD_FAILED', mismatches: RebuildError['mismatches'] = []) {
    super(code, message);
    this.name = 'RebuildError';
    this.mismatches = mismatches;
  }
}

export function stop(message: string, code?: string, mismatches?: RebuildError['mismatches']): never {
  throw new RebuildError(message, code, mismatches);
}
