import { FilePath } from './file-path.tsx';

/** A file in the result of a call; one of the project opens beside the conversation. */
export function FileLink({ path }: { path: string }) {
  return <FilePath path={path} />;
}
