// The left button held while the wheel turns: it sizes the reveal circle. Until the wheel turns, the press is an
// ordinary click or selection and nothing changes. Touches no element.
import { radiusEmAfterWheel } from '../../core/fog/radius.ts';

export interface FogSizeGesture {
  /** The left button is down. */
  readonly armed: boolean;
  /** The wheel has turned in this press. */
  readonly engaged: boolean;
  /** The radius previewed. */
  readonly em: number;
  begin(startEm: number): void;
  wheel(deltaY: number, deltaMode?: number): void;
  /** The radius to keep, or null when the wheel never turned. */
  end(): number | null;
  cancel(): void;
}

export function createFogSizeGesture(): FogSizeGesture {
  let armed = false;
  let engaged = false;
  let em = 0;
  const cancel = () => {
    armed = engaged = false;
  };
  return {
    get armed() {
      return armed;
    },
    get engaged() {
      return engaged;
    },
    get em() {
      return em;
    },
    begin(startEm) {
      armed = true;
      engaged = false;
      em = Number.isFinite(startEm) ? startEm : 0;
    },
    wheel(deltaY, deltaMode = 0) {
      if (!armed) return;
      em = radiusEmAfterWheel(em, deltaY, deltaMode);
      engaged = true;
    },
    end() {
      const chosen = engaged ? em : null;
      cancel();
      return chosen;
    },
    cancel,
  };
}
