#!/usr/bin/env bash
# Runs the tests of everything that starts containers over a real container engine:
#   scripts/ci/containers.sh [test file …]
# It needs root on Debian, and passes where the machine gives it no namespaces. Engine, containers and their network live
# in those, reach nothing outside and end with this script; the image is made of this machine's Node.
set -euo pipefail
cd "$(dirname "$0")/../.."

if [ -z "${CONTAINER_ENGINE:-}" ]; then
  if [ "$(id -u)" != 0 ] || ! unshare --net --pid --mount --fork --mount-proc true 2>/dev/null; then
    echo 'containers: not tried, this machine gives no namespaces'
    exit
  fi
  needed=(docker.io iptables iproute2 busybox-static)
  if ! dpkg -s "${needed[@]}" >/dev/null 2>&1; then
    apt-get update -qq
    DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${needed[@]}" >/dev/null
  fi
  place=$(mktemp -d)
  trap 'rm -rf "$place"' EXIT
  CONTAINER_ENGINE=$place timeout --foreground 15m \
    unshare --net --pid --mount --fork --kill-child --mount-proc "$0" "$@"
  exit
fi

# Where the tests find the engine's command, and how they start and end it. As on a server, containers outlive its crash.
place=$CONTAINER_ENGINE
export DOCKER_HOST=unix://$place/socket
ln -s "$(command -v docker)" "$place/docker"
cat >"$place/start" <<END
#!/bin/sh
setsid dockerd --containerd $place/containerd/socket --data-root $place/data --exec-root $place/exec -p $place/pid -H $DOCKER_HOST >>$place/log 2>&1 &
until DOCKER_HOST=$DOCKER_HOST $place/docker version >/dev/null 2>&1; do sleep 0.2; done
END
cat >"$place/stop" <<END
#!/bin/sh
pid=\$(cat $place/pid)
kill -"\$1" "\$pid"
while kill -0 "\$pid" 2>/dev/null; do sleep 0.2; done
rm -f $place/pid
END
chmod +x "$place/start" "$place/stop"
ip link set lo up
mkdir "$place/containerd"
containerd --address "$place/containerd/socket" --root "$place/containerd/data" --state "$place/containerd/state" \
  2>"$place/containerd/log" &
if ! timeout 60 "$place/start"; then
  cat "$place/log"
  exit 1
fi

node=$(command -v node)
image=$place/image
mkdir -p "$image"/{bin,tmp,usr/local/bin}
cp "$node" "$image/usr/local/bin/node"
ldd "$node" | grep -o '/[^ ]*' | xargs -I{} cp -L --parents {} "$image"
cp "$(command -v busybox)" "$image/bin"
for name in sh sleep ls; do ln -s busybox "$image/bin/$name"; done
for tag in node:20-alpine node:20; do
  tar -C "$image" -c . | docker import --change 'ENV PATH=/usr/local/bin:/usr/bin:/bin' - "$tag" >/dev/null
done

node scripts/run.mjs scripts/ci/containers.ts "$@"
