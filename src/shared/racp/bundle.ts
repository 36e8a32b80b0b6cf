/** The machines that the program for another machine is made for. */
export const REMOTE_HOST_TARGET = 'linux-x64';

/**
 * How the program for another machine is published: `path` leads there from the address of the
 * download site, and the same with ".sha256" to the archive's checksum.
 */
export function remoteHostBundle(version: string, target: string = REMOTE_HOST_TARGET) {
  /** The one folder in the archive. */
  const bundleDir = `wexa-host-${version}-${target}`;
  const artifactName = `${bundleDir}.tar.gz`;
  return { bundleDir, artifactName, path: `/download/wexa-host/v${version}/${artifactName}` };
}
