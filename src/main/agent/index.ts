export { createScheduledRuntime } from './runtime/legacy-schedule.ts';
export {
  createRuntimeLifecycle,
  type RuntimeLifecycleOptions,
} from './runtime/lifecycle.ts';
