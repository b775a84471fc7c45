import path from "node:path";
import { ownSockets } from "../../../common/ownSockets.ts";

/**
 * Sockets, and folders of them, behind which others would run a command outside the sandbox: the user's session,
 * containers, terminals and this program itself. Outer folders stand before those in them.
 */
export function servicePlaces(env: NodeJS.ProcessEnv, home: string): string[] {
  const [, bus] = /unix:path=([^,;]+)/.exec(env.DBUS_SESSION_BUS_ADDRESS ?? "") ?? [];
  const [, docker] = /^unix:\/\/(.+)$/.exec(env.DOCKER_HOST ?? "") ?? [];
  const user = process.getuid?.() ?? 0;
  const places = [
    ...["/run/user", env.XDG_RUNTIME_DIR, bus],
    ...["/run/docker.sock", "/var/run/docker.sock", "/run/podman", docker],
    ...["/var/snap/lxd/common/lxd/unix.socket", "/var/lib/incus/unix.socket", "/run/libvirt"],
    ...["run", "desktop"].map((name) => path.join(home, ".docker", name, "docker.sock")),
    ...[path.join(env.TMUX_TMPDIR || "/tmp", `tmux-${user}`), env.TMUX?.split(",", 1)[0]],
    ...["/run/screen", "/run/screens", path.join(home, ".screen"), env.SCREENDIR],
    ...ownSockets,
  ];
  return places.filter((place) => place !== undefined && path.isAbsolute(place)) as string[];
}

/** Those of agents that only sign, without which neither `git push` nor a signed commit works. */
export function signingPlaces({ SSH_AUTH_SOCK = "", XDG_RUNTIME_DIR }: NodeJS.ProcessEnv): string[] {
  const runtime = XDG_RUNTIME_DIR || `/run/user/${process.getuid?.() ?? 0}`;
  return [SSH_AUTH_SOCK, path.join(runtime, "gnupg")].filter((place) => path.isAbsolute(place));
}
