import { IS_MAC, IS_WIN } from '../system/platform.ts'

/** Where the local AI servers listen. */
const PORTS = [11434, 8080, 8642, 3000]
const GPU =
  'nvidia-smi --query-gpu=name,memory.used,memory.total,utilization.gpu,temperature.gpu --format=csv,noheader'

const WINDOWS = `
$gpu = try { (${GPU}) -join '; ' } catch { 'n/a' }
"GPU: $gpu"
$disks = Get-PSDrive -PSProvider FileSystem | Where-Object Used | ForEach-Object {
  '{0}: {1:N0} GB free of {2:N0} GB' -f $_.Name, ($_.Free / 1GB), (($_.Used + $_.Free) / 1GB)
}
"Disks: $($disks -join '; ')"
$ports = ${PORTS.join(', ')} | ForEach-Object {
  "$_=" + [bool](Get-NetTCPConnection -State Listen -LocalPort $_ -ErrorAction SilentlyContinue)
}
"Listening: $($ports -join ', ')"`

const MAC = `
gpu=$(system_profiler SPDisplaysDataType 2>/dev/null |
  awk -F': ' '/Chipset Model|VRAM|Total Number of Cores/ { sub(/^ +/, "", $1); printf "%s %s; ", $1, $2 }')
echo "GPU: \${gpu:-n/a}"
df -H / /System/Volumes/Data 2>/dev/null |
  awk 'NR > 1 { all = all sep $NF ": " $4 " free of " $2; sep = "; " } END { print "Disks: " all }'
for port in ${PORTS.join(' ')}; do
  lsof -nP -iTCP:$port -sTCP:LISTEN >/dev/null 2>&1 && echo "$port=True" || echo "$port=False"
done | awk '{ all = all sep $0; sep = ", " } END { print "Listening: " all }'`

const LINUX = `
gpu=$(${GPU} 2>/dev/null) || gpu=n/a
echo "$gpu" | awk '{ all = all sep $0; sep = "; " } END { print "GPU: " all }'
df -h --output=avail,size,target -x tmpfs -x devtmpfs -x squashfs -x overlay -x efivarfs -x fuse.portal 2>/dev/null |
  awk 'NR > 1 {
    free = $1; size = $2; $1 = $2 = ""; sub(/^ +/, "")
    all = all sep $0 ": " free " free of " size; sep = "; "
  } END { print "Disks: " all }'
if sockets=$(ss -ltnH 2>/dev/null); then
  echo "$sockets" | awk -v ports='${PORTS.join(' ')}' '
    { sub(/.*[:.]/, "", $4); open[$4] = 1 }
    END {
      count = split(ports, port, " ")
      for (i = 1; i <= count; i++) all = all (i > 1 ? ", " : "") port[i] "=" (port[i] in open ? "True" : "False")
      print "Listening: " all
    }'
else
  echo "Listening: n/a"
fi`

/** Prints three lines: the graphics cards, the disks, and which of the ports are listened on. */
export const SYSTEM_SCRIPT = IS_WIN ? WINDOWS : IS_MAC ? MAC : LINUX
