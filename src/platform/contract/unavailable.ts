import { CodedError } from '#shared/errors';

/** The error of a facility that this system, or this build of the layer, does not have. */
export class Unavailable extends CodedError {
  constructor(facility: string) {
    super('UNSUPPORTED', `${facility} is unavailable on this system`);
    this.name = 'Unavailable';
  }
}
