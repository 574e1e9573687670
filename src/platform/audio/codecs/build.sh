#!/usr/bin/env bash
# Builds opus-ogg.wasm and resample.wasm from Debian's sources of opus, libogg and speexdsp, and collects their licences.
# Runs on Debian 12 and needs clang-14 lld-14 wasi-libc libclang-rt-14-dev-wasm32 dpkg-dev. The result is reproducible.
# Usage: build.sh [OUTPUT_DIRECTORY]. Without one, the files in this folder are replaced.
set -euo pipefail
here=$(cd "$(dirname "$0")" && pwd)
out=$(mkdir -p "${1:-$here}" && cd "${1:-$here}" && pwd)
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"

# A source list of our own leaves the system's package settings as they are.
mkdir -p lists/partial parts
sed 's/^Types: deb$/Types: deb-src/' /etc/apt/sources.list.d/debian.sources >parts/source.sources
apt=(apt-get -qq -o Dir::Etc::sourcelist=/dev/null -o "Dir::Etc::sourceparts=$work/parts" -o "Dir::State::lists=$work/lists")
"${apt[@]}" update
"${apt[@]}" source --download-only opus=1.3.1-3 libogg=1.3.5-3 speexdsp=1.2.1-1
for archive in *.orig.tar.?z; do tar -xf "$archive"; done
opus=$work/opus-1.3.1 ogg=$work/libogg-1.3.5 speex=$work/speexdsp-1.2.1

mkdir -p include/ogg objects
types() { for t in int16 uint16 int32 uint32 int64 uint64; do echo "typedef ${t}_t $1_${t}_t;"; done; }
{ echo '#include <stdint.h>'; types ogg; } >include/ogg/config_types.h
{ echo '#include <stdint.h>'; types spx; } >include/speexdsp_config_types.h

compile() { # OBJECT SOURCE FLAGS...
  clang-14 --target=wasm32-wasi -isystem /usr/include/wasm32-wasi -O2 -ffunction-sections -fdata-sections \
    -I"$work/include" -I"$opus/include" -I"$ogg/include" -I"$speex/include" "${@:3}" -c "$2" -o "objects/$1.o"
}
list() { sed -e ':a;/\\$/N;s/\\\n//;ta' "$opus/$1.mk" | sed -n "s/^$2 *= *//p"; }
for file in $(list opus_sources OPUS_SOURCES) $(list opus_sources OPUS_SOURCES_FLOAT) $(list celt_sources CELT_SOURCES) \
  $(list silk_sources SILK_SOURCES) $(list silk_sources SILK_SOURCES_FLOAT); do
  compile "opus-${file//\//-}" "$opus/$file" -w -DOPUS_BUILD -DVAR_ARRAYS -DHAVE_LRINTF '-DPACKAGE_VERSION="1.3.1"' \
    -I"$opus" -I"$opus/celt" -I"$opus/silk" -I"$opus/silk/float"
done
for file in bitwise framing; do compile "opus-ogg-$file" "$ogg/src/$file.c" -w; done
compile opus-module "$here/opus-ogg.c" -Wall -Wextra
compile speex-resample "$speex/libspeexdsp/resample.c" -w -DFLOATING_POINT -DVAR_ARRAYS -DEXPORT=
compile speex-module "$here/resample.c" -Wall -Wextra

link() { # OUTPUT MEMORY_BYTES OBJECTS...
  wasm-ld-14 --no-entry --gc-sections --strip-all --stack-first -z stack-size=262144 --initial-memory="$2" --max-memory="$2" \
    --export=malloc --export=free --export=_initialize "${@:3}" /usr/lib/wasm32-wasi/crt1-reactor.o \
    -L/usr/lib/wasm32-wasi -lc /usr/lib/llvm-14/lib/clang/14.0.6/lib/wasi/libclang_rt.builtins-wasm32.a -o "$out/$1"
}
link opus-ogg.wasm 8388608 objects/opus-*.o
link resample.wasm 4194304 objects/speex-*.o
chmod 644 "$out"/*.wasm

{
  echo 'The audio codecs contain code of these libraries.'
  for library in "$opus" "$ogg" "$speex"; do printf '\n# %s\n\n' "${library##*/}" && cat "$library/COPYING"; done
  printf '\n# wasi-libc\n\n' && tail -n +6 /usr/share/doc/wasi-libc/copyright
} >"$out/licences.txt"
