export { ProjectChoice } from './choices.tsx';
export { COMMAND_KIND_ORDER } from './commands.ts';
export { Composer } from './composer.tsx';
export { CommandKindIcon, ModeIcon } from './icons.tsx';
export { PlanBar } from './plan-bar.tsx';
export { QuestionCard } from './question-card.tsx';
export { Queue } from './queue.tsx';
