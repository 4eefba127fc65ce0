# date=2024_03_05_14_07_09
# version=1.0.0
# algorithmVersion=1.0.0
# gc={"size":{"w":490,"h":290}}
# gc={"offset":{"x":0,"y":0}}
# gc={"start":{"x":0,"y":0.0000}}
# gc={"id":1,"keys":["x","y"],"rm":1}
# timeConfig={"vectorAccel":800,"bitmapAccel":3600,"thresholdAngle":175}
G90
G0 F3000
# Halvik HEAD
G0 F9600
G0 X0 Y0
M4 S0
G1 F9600
G4 P0.1
M104 S0
M34 S0
M32 P10
M33 P10

# Halvik VECTOR HEAD
# motion_start

G4 P0.1
M104 S0
M34 S0
M32 P10
M33 P10

# blockConfig={"powerFactor": 0.5, "isVector": true} 

(cut.svg: power 500, speed 600, z 16)
# Halvik VECTOR TAIL
# motion_end
M4 S0
G0

# Halvik VECTOR HEAD
# motion_start

G4 P0.1
M104 S0
M34 S0
M32 P10
M33 P10

# blockConfig={"powerFactor": 0.2, "isVector": true} 

(score.svg: power 200, speed 3000, z 16)
# Halvik VECTOR TAIL
# motion_end
M4 S0
G0
# Halvik BITMAP HEAD
# motion_start




G4 P0.1
M104 S0
M3 S1
M34 S1
M32 P125
M33 P10
# blockConfig={"powerFactor":0.6,"density":10,"power":[10,600],"bitmapMode":"grayscale","isVector":false}
(photo.png: power 600, speed 4800, z 16)
# Halvik BITMAP TAIL
# motion_end
# END
# Halvik TAIL
G90
M4 S0
G4 P0.1
M34 S0
G0 S0
G0 U0
G0 F9600
G1 F9600
M6 P1
